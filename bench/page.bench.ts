/*
 * Takes the page through a fixed series of situations and measures each by the page's own clock,
 * its main thread's tasks or its heap. The order matters: the long history is stored while the
 * application is stopped, and scrolling needs that conversation open. The typing step then opens
 * another one, which the steps after it build on. The last step returns to the long conversation,
 * so that the streaming ones are out of sight. Steps that start turns beside the shown one mostly
 * wait for their end, to keep them out of the next measurement.
 */
import {
  makeFolders,
  type RunningApplication,
  removeFolders,
  startApplication,
} from "../test/bench/application.ts";
import { type ScriptedGateway, type Step, startGateway } from "../test/bench/gateway.ts";
import { storeTurns } from "../test/bench/history.ts";
import { tasksDuring } from "./page-tasks.ts";
import { turnOnScreen } from "./workbench.ts";

/**
 * A question and an answer each, hence 2,000 messages.
 */
const STORED_TURNS = 1000;
const LONG_ANSWER_PIECES = 4000;
const BACKGROUND = 20;
const PARAGRAPH = `## A heading with \`code\` in it

Some words that say **nothing** at all, with a [link](https://example.com) and a formula $a^2 + b^2$.

| name | value |
| --- | ---: |
| first | 1 |
| second | 22 |

\`\`\`ts
export const answer = (question: string) => question.length * 42;
\`\`\`

- one thing
- another thing, which takes a little longer to say than the first one did

`;
/**
 * Rounded up to whole paragraphs, so the text has at least 200,000 characters and no block is cut
 * off.
 */
const LONG_ANSWER = PARAGRAPH.repeat(Math.ceil(200_000 / PARAGRAPH.length));

/** What a person feels of the page: opening, typing, reading while answers come in. */
export async function run(): Promise<{ name: string; value: number }[]> {
  const gateway = await startGateway();
  const folders = makeFolders();
  let app = await startApplication({ gatewayUrl: gateway.url, folders });
  try {
    const [longId, ...others] = await createConversations(app, 1 + BACKGROUND);
    // The history is written while no application has the folders open; the second start then
    // finds it there.
    await app.stop();
    const turns = Array.from({ length: STORED_TURNS }, (_, index) => ({
      ask: `Question ${index}`,
      answer: `${PARAGRAPH}Answer ${index}.`,
    }));
    storeTurns(folders, longId ?? "", turns);
    app = await startApplication({ gatewayUrl: gateway.url, folders });
    // Counted from the start of the page's loading. Without a "ready" entry the figure is NaN.
    const ready = await app.page.evaluate(() => performance.getEntriesByName("ready")[0]?.startTime ?? NaN);
    const opened = await openConversation(app, longId ?? "", `Answer ${STORED_TURNS - 1}.`);
    const scrolled = await loadByScrolling(app);
    const typed = await typeWhileOthersStream(app, gateway, others);
    const steps = await growOnScreen(app, gateway);
    const streamed = await streamLongAnswer(app, gateway);
    // The fourth of the others, as the first three took part in the typing step and one of them is
    // on the screen.
    const tools = await runManyTools(app, gateway, others[3] ?? "");
    const memory = await memoryOfTurns(app, gateway);
    const background = await streamInBackground(app, gateway, longId ?? "", others);
    return [
      { name: "page loaded to the first usable conversation, ms (goal: under 1000)", value: ready },
      { name: "opening a conversation of 2,000 messages, ms (goal: under 150)", value: opened },
      {
        name: "500 older messages loaded by scrolling up: longest task, ms (goal: under 100)",
        value: scrolled,
      },
      { name: "key to screen while three conversations stream, slowest, ms (goal: under 50)", value: typed },
      { name: "words of an answer: time from one to the next, median, ms", value: steps.median },
      { name: "the same, nineteen of twenty, ms (goal: under 100)", value: steps.most },
      { name: "200 KB of answer: longest task of the page, ms (goal: under 100)", value: streamed },
      {
        name: "200 tool calls beside a second conversation: longest task, ms (goal: under 100)",
        value: tools,
      },
      { name: "memory that a long turn leaves behind, MB (goal: under 5)", value: memory },
      { name: "twenty conversations stream out of sight: the page is at work, %", value: background },
    ].map(({ name, value }) => ({ name, value: Number(value.toFixed(1)) }));
  } finally {
    await app.stop();
    await gateway.stop();
    removeFolders(folders);
  }
}

async function createConversations(app: RunningApplication, count: number): Promise<string[]> {
  const ids: string[] = [];
  for (let index = 0; index < count; index += 1) {
    const created = await app.client("createSession");
    if (created.ok) ids.push(created.session.id);
  }
  return ids;
}

const rowOf = (app: RunningApplication, id: string) =>
  app.page.locator(`.session-item[data-session-id="${id}"]`);

/** From the click on the conversation's row to its newest answer on the screen. */
async function openConversation(app: RunningApplication, id: string, newest: string): Promise<number> {
  const row = rowOf(app, id);
  await row.waitFor();
  // Click and clock both run inside the page, so the way between test and browser is not counted.
  return row.evaluate(async (element, text) => {
    const from = performance.now();
    (element.querySelector<HTMLElement>("button, [role=button]") ?? (element as HTMLElement)).click();
    const shown = () => document.querySelector(".session-messages.is-active")?.textContent?.includes(text);
    // Looks once a frame and gives up after 20 seconds, so a figure of about 20,000 means that the
    // answer never showed.
    while (!shown() && performance.now() - from < 20_000) {
      await new Promise((resolve) => requestAnimationFrame(resolve));
    }
    return performance.now() - from;
  }, newest);
}

const longestTask = async (app: RunningApplication, work: () => Promise<unknown>): Promise<number> =>
  (await tasksDuring(app.page, work)).longest;

const loadByScrolling = (app: RunningApplication) =>
  longestTask(app, () =>
    app.page.evaluate(async () => {
      const panel = document.querySelector<HTMLElement>(".session-messages.is-active");
      const drawn = () => panel?.querySelectorAll(".runtime-user-message").length ?? 0;
      const deadline = performance.now() + 60_000;
      // 250 questions with their answers are the 500 messages of the figure. A missing panel
      // counts as none drawn and ends in the error below.
      while (panel && drawn() < 250 && performance.now() < deadline) {
        // Without the gesture the panel would take the reader back to its end.
        panel.dispatchEvent(new WheelEvent("wheel", { deltaY: -100 }));
        panel.scrollTop = 0;
        await new Promise((resolve) => setTimeout(resolve, 50));
      }
      if (drawn() < 250) throw new Error(`Only ${drawn()} questions came back.`);
    }),
  );

/**
 * Pieces times interval gives the least duration: 400 pieces at 10 ms stream for about 4 seconds.
 */
const streaming = (pieces: number, everyMs: number): Step[] => [
  { text: PARAGRAPH.repeat(20), pieces, everyMs },
];

async function typeWhileOthersStream(
  app: RunningApplication,
  gateway: ScriptedGateway,
  others: readonly string[],
): Promise<number> {
  const running = others.slice(0, 3);
  for (const id of running) {
    gateway.reply(streaming(400, 10));
    // Asked for before the message is sent, so the turn cannot begin unnoticed. Waiting for it
    // before the next reply is queued keeps each reply with its own conversation.
    const begun = gateway.nextTurn();
    await app.client("sendMessage", "Tell me more.", undefined, id);
    await begun;
  }
  await rowOf(app, running[0] ?? "")
    .locator("button, [role=button]")
    .first()
    .click();
  await app.page.locator("#promptInput").focus();
  await app.page.evaluate(() => {
    const waits: number[] = [];
    Object.assign(globalThis, { waits });
    // An animation frame callback runs before the frame is painted; the timeout inside it runs
    // afterwards. The wait therefore reaches from the key's event to about when its letter is
    // drawn.
    document
      .querySelector("#promptInput")
      ?.addEventListener("input", ({ timeStamp }) =>
        requestAnimationFrame(() => setTimeout(() => waits.push(performance.now() - timeStamp))),
      );
  });
  // 43 keys at 40 ms take about 1.7 seconds, which fits into the 4 seconds of a stream.
  await app.page.keyboard.type("The quick brown fox jumps over the lazy dog", { delay: 40 });
  await app.page.locator("#promptInput").fill("");
  const waits = await app.page.evaluate(() => (globalThis as unknown as { waits: number[] }).waits);
  for (const id of running) await idle(app, id);
  return Math.max(...waits);
}

/**
 * Asks ten times a second for up to two minutes; a snapshot that is not ok is simply asked for
 * again.
 */
async function idle(app: RunningApplication, id: string): Promise<void> {
  const deadline = Date.now() + 120_000;
  while (Date.now() < deadline) {
    const snapshot = await app.client("getRuntimeSnapshot", id);
    if (snapshot.ok && snapshot.phase === "idle") return;
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  throw new Error("The turn did not end in time.");
}

/** How evenly an answer of usual speed grows on the screen. */
async function growOnScreen(
  app: RunningApplication,
  gateway: ScriptedGateway,
): Promise<{ median: number; most: number }> {
  // Not awaited here, because the page has to be looking before the turn below begins.
  const gaps = app.page.evaluate(
    () =>
      new Promise<number[]>((resolve) => {
        const list = document.querySelector(".session-messages.is-active");
        // Moments at which the text had changed its length; 100, 130 and 190 become the gaps 30
        // and 60.
        const times: number[] = [];
        let length = 0;
        const look = () => {
          const text = list?.querySelector(".is-live .assistant-turn-narrative-text")?.textContent;
          // Live text that is gone after it was seen means the end of the turn. Before the first
          // text the list is empty and the looking goes on.
          if (text === undefined && times.length > 0)
            return resolve(times.slice(1).map((time, index) => time - (times[index] ?? 0)));
          if (text && text.length !== length) times.push(performance.now());
          length = text?.length ?? 0;
          requestAnimationFrame(look);
        };
        look();
      }),
  );
  gateway.reply([{ text: PARAGRAPH.repeat(8), pieces: 700, everyMs: 15 }]);
  await turnOnScreen(app);
  const sorted = (await gaps).sort((one, other) => one - other);
  // Of 200 gaps, a share of 0.95 picks the 191st in order. No gaps give NaN.
  const at = (share: number) => sorted[Math.floor(sorted.length * share)] ?? Number.NaN;
  return { median: at(0.5), most: at(0.95) };
}

const streamLongAnswer = (app: RunningApplication, gateway: ScriptedGateway) =>
  longestTask(app, () => {
    gateway.reply([{ text: LONG_ANSWER, pieces: LONG_ANSWER_PIECES, everyMs: 2 }]);
    return turnOnScreen(app);
  });

const runManyTools = (app: RunningApplication, gateway: ScriptedGateway, beside: string) =>
  longestTask(app, async () => {
    gateway.reply(streaming(2000, 10));
    const begun = gateway.nextTurn();
    await app.client("sendMessage", "Go on.", undefined, beside);
    // The stream beside must have taken its reply first, or it could receive one of the tool
    // rounds queued next.
    await begun;
    const calls = Array.from({ length: 20 }, (): Step => ({ tool: "glob", input: { pattern: "*.none" } }));
    // Ten replies with 20 calls each make the 200; the plain text after them ends the turn.
    for (let round = 0; round < 10; round += 1) gateway.reply(calls);
    gateway.reply("All looked through.");
    await turnOnScreen(app);
  });

async function memoryOfTurns(app: RunningApplication, gateway: ScriptedGateway): Promise<number> {
  const turns = 10;
  const cdp = await app.page.context().newCDPSession(app.page);
  const used = async () => {
    // Garbage is collected before each reading, so only memory still held is counted.
    await cdp.send("HeapProfiler.collectGarbage");
    return (await cdp.send("Runtime.getHeapUsage")).usedSize / 2 ** 20;
  };
  const before = await used();
  for (let turn = 0; turn < turns; turn += 1) {
    gateway.reply([{ text: LONG_ANSWER, pieces: 400, everyMs: 1 }]);
    await turnOnScreen(app);
  }
  // The growth is spread over the turns: from 60 MB to 90 MB after ten is 3 MB each.
  return ((await used()) - before) / turns;
}

async function streamInBackground(
  app: RunningApplication,
  gateway: ScriptedGateway,
  shown: string,
  others: readonly string[],
): Promise<number> {
  await rowOf(app, shown).locator("button, [role=button]").first().click();
  for (const id of others) {
    // 700 pieces at 20 ms last 14 seconds. The remaining sends and the five measured seconds must
    // fit into that for the first stream to be still running at the end.
    gateway.reply(streaming(700, 20));
    const begun = gateway.nextTurn();
    await app.client("sendMessage", "Tell me more.", undefined, id);
    await begun;
  }
  const { busy } = await tasksDuring(app.page, () => new Promise((resolve) => setTimeout(resolve, 5000)));
  for (const id of others) await idle(app, id);
  return busy;
}
