import { afterAll, expect, it, vi } from "vitest";
import type { ModelQuestion } from "../../models/index.ts";
import { draftByModel, parseDraftSmart } from "./drafts.ts";

vi.stubEnv("TZ", "Asia/Shanghai");
afterAll(() => vi.unstubAllEnvs());

let asked: ModelQuestion | undefined;

/** Without an answer the model cannot be reached. */
const parse = (text: string, answer: string | null, title?: string) =>
  parseDraftSmart(
    {
      now: () => Date.parse("2026-12-21T02:20:00Z"),
      async askModel(_sessionId, question) {
        asked = question;
        return answer === null ? { ok: false, error: "HTTP_401" } : { ok: true, texts: [answer] };
      },
    },
    { text, title, sessionId: "chat", projectId: "desk" },
  );

const once = (at: string) =>
  JSON.stringify({ prompt: "Chart the daily users at 9:30", schedule: { type: "once", at } });

it("tells the model the local time, and keeps the words of its prompt", async () => {
  expect(
    await parse("in half an hour", `Here:\n\`\`\`json\n${once("2026-12-21T10:50:00")}\n\`\`\``),
  ).toMatchObject({
    source: "model",
    draft: { prompt: "Chart the daily users at 9:30", nextRunAt: "2026-12-21T02:50:00.000Z" },
  });
  expect(asked?.user).toBe("Now: 2026-12-21T10:20:00+08:00, Monday\nUser request: in half an hour");
  await parse("daily at nine: cello 80", "{}", "Fees");
  expect(asked?.user).toMatch(/with this title, which stays as long as it fits: Fees\nUser request: daily/);
});

it.each([
  ["remind me hourly", once("2026-12-21T02:50:00"), { error: "AI_DRAFT_INVALID_NEXT_RUN" }],
  ["remind me hourly", '{"schedule":{"type":"weekly"}}', { source: "local_fallback" }],
  ["remind me tomorrow", '{"schedule":{"type":"weekly"}}', { error: "AI_DRAFT_INVALID_SCHEDULE" }],
  ["Pay on the first Monday of a month", '{"unsupported":true}', { error: "SCHEDULE_UNSUPPORTED" }],
  ["Mail Li the sales every Friday", '{"needsUser":true}', { error: "SCHEDULE_NEEDS_USER" }],
  ["每周五下午5点都给我一份,跟这个一样", '{"incomplete":true}', { error: "SCHEDULE_INCOMPLETE" }],
  ["Work out my hourly rate", "{}", { error: "SCHEDULE_NOT_FOUND" }],
  [
    "每天23点提醒不要熬夜",
    '{"prompt":"不要熬夜","schedule":{"type":"daily","hour":23}}',
    { source: "model" },
  ],
  ["remind me tomorrow", null, { error: "AI_DRAFT_FAILED" }],
  ["I want a summary every day", null, { source: "local_fallback" }],
  ["check the mail hourly", "Sure!", { source: "local_fallback", draft: { prompt: "check the mail" } }],
])("%s, answered with %s", async (text, answer, result) =>
  expect(await parse(text, answer)).toMatchObject(result),
);

it("leaves a message to the agent unless the model makes a schedule of it", async () => {
  const services = (answer: string) => ({
    now: Date.now,
    askModel: async () => ({ ok: true, texts: [answer] }) as const,
  });
  const request = { text: "Every day we sell 40 croissants", sessionId: "chat", projectId: "desk" };
  for (const answer of ["", "{}", '{"schedule":{"type":"weekly"}}'])
    expect(await draftByModel(services(answer), request)).toMatchObject({ ok: false });
});
