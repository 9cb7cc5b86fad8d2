import { afterAll, expect, it, vi } from "vitest";
import type { ModelQuestion } from "../../models/index.ts";
import { type DraftRequest, draftByModel, parseDraftSmart } from "./drafts.ts";

// Expected times depend on this zone, which is eight hours ahead of UTC: the clock's 02:20Z is
// 10:20 for the user.
vi.stubEnv("TZ", "Asia/Shanghai");
afterAll(() => vi.unstubAllEnvs());

let asked: ModelQuestion | undefined;

/** Without an answer the model cannot be reached. */
const parse = (text: string, answer: string | null, task?: DraftRequest["task"]) =>
  parseDraftSmart(
    {
      now: () => Date.parse("2026-12-21T02:20:00Z"),
      async askModel(_sessionId, question) {
        asked = question;
        return answer === null ? { ok: false, error: "HTTP_401" } : { ok: true, texts: [answer] };
      },
    },
    { text, task, sessionId: "chat", projectId: "desk" },
  );

/**
 * `at` carries no offset, so it is read as local time: 10:50 becomes 02:50Z. The 9:30 in the
 * prompt is part of the task and must not be taken for its time.
 */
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
  // The question is recorded even though the model then fails. 除夕 is the eve of 春节, so the dates
  // given let the model work out 2027-02-05.
  await parse("除夕早上9点提醒我发红包", null);
  expect(asked?.user).toMatch(/^Now: .*\n.*春节 is on 2026-02-17 and 2027-02-06\..*\nUser request: 除夕/);
});

const onlyIf = "it is not in the winter holiday";
const lessons = {
  ...{ title: "Lessons", prompt: "List today's lessons", reminds: true },
  schedule: { type: "weekdays_times", weekdays: [1, 2, 3, 4, 5], times: [{ hour: 7, minute: 30 }], onlyIf },
} as const satisfies DraftRequest["task"];
const atSeven = { type: "weekdays_times", weekdays: [1, 2, 3, 4, 5], times: [{ hour: 7, minute: 0 }] };
/**
 * Twenty minutes before the fixed clock.
 */
const past = { type: "once", at: "2026-12-21T02:00:00.000Z" } as const;

it("tells the model how a task runs that is changed, and keeps what its answer does not name", async () => {
  // A null `answer` passes through unchanged, and `parse` then plays a model that can't be
  // reached.
  const change = async (answer: object | null, task: DraftRequest["task"] = lessons) =>
    parse("every day at 7am: List today's lessons", answer && JSON.stringify(answer), task);
  expect(await change({ schedule: atSeven })).toMatchObject({
    draft: { reminds: true, schedule: { ...atSeven, onlyIf } },
  });
  expect(asked?.user).toContain(JSON.stringify(lessons));
  expect(asked?.user).toMatch(/\nUser request: every day at 7am: List today's lessons$/);
  expect(await change({ schedule: { ...atSeven, onlyIf: "" } })).toMatchObject({
    draft: { schedule: atSeven },
  });
  // Without the model the new rhythm comes from the user's words, while the months and the
  // condition come from the task.
  const inAutumn = { ...lessons, schedule: { ...lessons.schedule, months: [9, 10], weeks: [1] } };
  expect(await change(null, inAutumn)).toMatchObject({
    ...{ source: "local_fallback", draft: { schedule: { type: "daily", months: [9, 10], onlyIf } } },
  });
  const birthday = { type: "monthly", calendar: "chinese", dayOfMonth: 16, months: [8], hour: 9, minute: 0 };
  const ofBirthday = await change(null, { ...lessons, schedule: birthday } as DraftRequest["task"]);
  // August is none of its months.
  expect(ofBirthday).toMatchObject({ draft: { schedule: { type: "daily" } } });
  // `toMatchObject` ignores additional fields, so the absence of months needs a check of its own.
  expect(JSON.stringify(ofBirthday)).not.toContain("months");
  // A reminder whose run waits can have other words; no other task can have that time.
  expect(await change({ schedule: past }, { ...lessons, schedule: past })).toMatchObject({ ok: true });
  expect(await change({ schedule: past })).toEqual({ ok: false, error: "AI_DRAFT_INVALID_NEXT_RUN" });
});

// The first row's 02:50 is local and lies before 10:20: a well-formed time that has passed is
// refused, with no fallback to the user's words. An unusable schedule does fall back, if those
// words give one: "hourly" does, "tomorrow" does not.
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
  // No answer text, no schedule and an incomplete schedule all fail here, though the message says
  // "Every day".
  for (const answer of ["", "{}", '{"schedule":{"type":"weekly"}}'])
    expect(await draftByModel(services(answer), request)).toMatchObject({ ok: false });
});
