/*
 * Checks a log call from its formatting to the choice of stream by replacing `write` on both
 * process streams, which are restored after each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import { getLogger } from "./logger.ts";

afterEach(() => vi.restoreAllMocks());

test("each call writes one line to the stream of its level", () => {
  const lines: string[] = [];
  const capture = (stream: string) => (chunk: string | Uint8Array) => {
    // The time differs at each run, so it is cut out and the bracket put back: `[12:34:56.789
    // INFO` becomes `[INFO`.
    lines.push(stream + String(chunk).replace(/^\[\d\d:\d\d:\d\d\.\d{3} /, "["));
    return true;
  };
  vi.spyOn(process.stdout, "write").mockImplementation(capture("out "));
  vi.spyOn(process.stderr, "write").mockImplementation(capture("err "));

  const logger = getLogger("app-watchdog");
  logger.warn("main event loop lag %dms", 2345);
  logger.info("%s %j", "kind", { a: 1 });
  logger.debug("100%s", "a", "b");
  logger.error("50% done");
  expect(lines).toEqual([
    "err [WARN app-watchdog] main event loop lag 2345ms\n",
    'out [INFO app-watchdog] kind {"a":1}\n',
    "out [DEBUG app-watchdog] 100a b\n",
    "err [ERROR app-watchdog] 50% done\n",
  ]);
  expect(getLogger("app-watchdog")).toBe(logger);
});
