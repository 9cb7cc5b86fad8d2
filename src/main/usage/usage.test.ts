/*
 * Drives a real UsageReporter against a mocked `reportUsage` and a test data folder, then checks
 * the figures that `getUsageSettingsPublic` gives back. A test records use with `turn`, which also
 * flushes it, and reads the result through `overview`, whose argument stands for the service's
 * answer. With no argument that answer is a failure, so the figures of this computer are shown.
 * The reporter and the mock are shared variables that are renewed before each test.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { beforeEach, expect, it, vi } from "vitest";
import { localDay } from "../../shared/calendar/index.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { userDataPath } from "../config/index.ts";
import type { ServiceResult } from "../service/index.ts";
import { normalizeUsageDateKey } from "./days.ts";
import { getUsageSettingsPublic, UsageReporter } from "./index.ts";

const MODEL = { providerID: "own", modelID: "large" };
const NO_SERVICE: ServiceResult = { ok: false, error: "NO_SERVICE_URL" };

let reporter: UsageReporter;
const reportUsage = vi.fn<(record: { reportId: string }) => Promise<ServiceResult>>();
const overview = (answer: ServiceResult = NO_SERVICE) =>
  getUsageSettingsPublic(reporter, { fetchUsageSummary: async () => answer });

/**
 * One message with two attachments, of which one is an image, then one answer of the model. The
 * output of 12.6 tokens is there to show rounding: it counts as 13.
 */
function turn(tokens: number): Promise<void> {
  reporter.recordUserSend("chat", [{ isImage: true }, {}], MODEL);
  reporter.recordModelUsage("chat", { input_tokens: tokens, output_tokens: 12.6 }, MODEL);
  return reporter.flush("chat");
}

beforeEach(() => {
  dataFolderForTest();
  reportUsage.mockReset().mockResolvedValue(NO_SERVICE);
  reporter = new UsageReporter({ reportUsage, activeModelId: () => "", flushPauseMs: 0 });
});

it("adds to the days of an earlier file, and shows today with what is still pending", async () => {
  const days = {
    "2020-01-02": { inputTokens: 1_000_000 },
    [localDay()]: { inputTokens: 5, turnCount: 1 },
  };
  writeFileSync(userDataPath("usage-daily-local.json"), JSON.stringify({ days }));
  await turn(100);
  // Never flushed, so it is still pending when the overview is read. Its negative output must
  // count as nothing: the sum stays 13.
  reporter.recordModelUsage("other", { input_tokens: 20, output_tokens: -5 }, null);
  // Input of today is 5 from the file, 100 flushed and 20 pending. The range has 1,000,000 + 125 +
  // 13 tokens. Its cost is 2 yuan for the old day and 0.000354 for today, which rounding to cents
  // takes away.
  expect(await overview()).toMatchObject({
    source: "local",
    summary: {
      today: { inputTokens: 125, outputTokens: 13, messageCount: 1, turnCount: 2 },
      history: [{ date: "2020-01-02", costRmb: 2 }],
      rangeTotals: { totalTokens: 1_000_138, costRmb: 2 },
    },
  });
  expect(reportUsage.mock.calls).toMatchObject([[{ model: "large", imageCount: 1 }]]);
});

it("stops at a report that fails in passing, sends it again as it was, and drops one that is refused", async () => {
  reportUsage
    .mockResolvedValueOnce({ ok: false, error: "DEVICE_KEY_NOT_REGISTERED", status: 401 })
    .mockResolvedValue({ ok: false, error: "BUSY", status: 503 });
  // The first report fails here with 401. The next turn sends the same one again, gets 503 and
  // does not go on to its own report.
  await turn(1);
  await turn(2);
  reportUsage
    .mockResolvedValueOnce({ ok: false, error: "BAD", status: 400 })
    .mockResolvedValue({ ok: true, json: {} });
  await reporter.flush("chat");
  await reporter.flush("chat");
  const ids = reportUsage.mock.calls.map(([{ reportId }]) => reportId);
  // Four calls: the first report three times under one id, until 400 drops it, then the second.
  // The last flush finds nothing left to send.
  expect(ids.map((id) => id === ids[0])).toEqual([true, true, true, false]);
  // A dropped report still counts locally: 1 + 2.
  expect((await overview()).summary.today.inputTokens).toBe(3);
});

it("adds to the service's figures of today what the service has refused so far", async () => {
  reportUsage.mockResolvedValue({ ok: false, error: "BUSY", status: 503 });
  await turn(7);
  // An empty list of days still selects the service's figures, so the number shown is the pending
  // part alone.
  const today = async () => (await overview({ ok: true, json: { days: [] } })).summary.today.inputTokens;
  expect(await today()).toBe(7);
  reportUsage.mockResolvedValue({ ok: true, json: {} });
  await reporter.flush("chat");
  expect(await today()).toBe(0);
});

it("keeps what the file refused until it can be written", async () => {
  // A folder in the file's place makes the write fail. Once it is gone, `close` has to write what
  // was kept, as the new reporter has recorded nothing itself.
  mkdirSync(userDataPath("usage-daily-local.json"));
  await turn(7);
  rmSync(userDataPath("usage-daily-local.json"), { recursive: true });
  reporter.close();
  reporter = new UsageReporter({ reportUsage, activeModelId: () => "", flushPauseMs: 0 });
  expect((await overview()).summary.today.inputTokens).toBe(7);
});

it("sums a service's rows of one day, however it writes the day", async () => {
  const days = ["2020-03-05T23:00:00Z", "Thu Mar 05 2020", "2020-03-04"].map((date) => ({
    date,
    inputTokens: 1,
  }));
  // Two history days are today and one earlier day, so 2020-03-04 falls out, and the two spellings
  // of 2020-03-05 add up to 2.
  const { summary } = await overview({ ok: true, json: { days, historyDays: 2 } });
  expect(summary.history).toMatchObject([{ date: "2020-03-05", inputTokens: 2 }]);
  // A day without a year is taken from the past: seen on 2 January 2027, "Dec 30" belongs to 2026.
  expect(normalizeUsageDateKey("Dec 30", new Date(2027, 0, 2))).toBe("2026-12-30");
});
