import { readFileSync } from "node:fs";
import { makeFolders, removeFolders, startApplication } from "../test/bench/application.ts";
import { type ModelRequest, startGateway } from "../test/bench/gateway.ts";

const CONVERSATIONS = 20;
const MESSAGES_EACH = 5;
const PIECES = 100;

/** Twenty conversations of one workspace answer at once, each with four more messages waiting. */
export async function run(): Promise<{ name: string; value: number }[]> {
  const gateway = await startGateway();
  const folders = makeFolders();
  const app = await startApplication({ gatewayUrl: gateway.url, folders });
  const markOf = ({ userText }: ModelRequest) => /mark-\d+-\d+/.exec(userText)?.[0] ?? "none";
  const answer = (request: ModelRequest) => [
    { text: `${markOf(request)} `.repeat(PIECES), pieces: PIECES, everyMs: 10 },
  ];
  gateway.reply(...Array.from({ length: CONVERSATIONS * MESSAGES_EACH }, () => answer));
  try {
    const ids: string[] = [];
    for (let count = 0; count < CONVERSATIONS; count += 1) {
      const created = await app.client("createSession");
      if (created.ok) ids.push(created.session.id);
    }
    const started = performance.now();
    const startedCpu = processorTimeOf(app.process.pid);
    const measured = await app.page.evaluate(sendAndWait, { ids, each: MESSAGES_EACH });
    const processorTime = processorTimeOf(app.process.pid) - startedCpu;
    const marks = gateway.turns().map(markOf);
    return [
      {
        name: `${CONVERSATIONS * MESSAGES_EACH} messages in ${CONVERSATIONS} conversations, ms`,
        value: performance.now() - started,
      },
      {
        name: "main process for each 1,000 events that reach the page, ms (goal: under 50)",
        value: processorTime / (measured.events / 1000),
      },
      {
        name: "longest wait of the page for the main process meanwhile, ms (goal: under 50)",
        value: measured.longest,
      },
      { name: "answers with words of another conversation", value: measured.mixed },
      {
        name: "messages that reached the model twice or never",
        value: marks.length - new Set(marks).size + Math.abs(CONVERSATIONS * MESSAGES_EACH - marks.length),
      },
    ].map(({ name, value }) => ({ name, value: Math.round(value) }));
  } finally {
    await app.stop();
    await gateway.stop();
    removeFolders(folders);
  }
}

/** In milliseconds; the system counts in hundredths of a second. */
function processorTimeOf(pid: number | undefined): number {
  if (process.platform !== "linux") return Number.NaN;
  const fields = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ")[1]?.split(" ") ?? [];
  return (Number(fields[11]) + Number(fields[12])) * 10;
}

/** Runs in the page. */
async function sendAndWait({
  ids,
  each,
}: {
  ids: string[];
  each: number;
}): Promise<{ longest: number; mixed: number; events: number }> {
  const client = globalThis.assistantClient;
  let open = ids.length * each;
  let mixed = 0;
  let received = 0;
  client.onRuntimeEvents(({ sessionId, events }) => {
    received += events.length;
    for (const { type, payload } of events) {
      if (!/^turn\.(?:completed|failed|stalled|interrupted)$/.test(type)) continue;
      open -= 1;
      const marks: string[] = String((payload as { assistant?: unknown }).assistant).match(/mark-\d+/g) ?? [
        "none",
      ];
      if (marks.some((mark) => mark !== `mark-${ids.indexOf(sessionId)}`)) mixed += 1;
    }
  });
  for (let message = 0; message < each; message += 1) {
    await Promise.all(ids.map((id, index) => client.sendMessage(`mark-${index}-${message}`, undefined, id)));
  }
  let longest = 0;
  while (open > 0) {
    const asked = performance.now();
    await client.getAppVersion();
    longest = Math.max(longest, performance.now() - asked);
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
  return { longest, mixed, events: received };
}
