import { expect, test } from "vitest";
import { hasSlept } from "./power.ts";

test.each([
  // platform, wall clock, monotonic clock (in seconds since the last look, which was due after 5), slept
  ["linux", 5, 5, false],
  ["linux", 3600, 5, true],
  ["linux", 60, 60, false],
  ["linux", -3600, 5, false],
  ["darwin", 3600, 3600, true],
  ["win32", 8, 8, false],
] as const)(
  "on %s, %d s by the wall and %d s by the monotonic clock: slept is %s",
  (platform, wall, monotonic, slept) => {
    const now = { wallMs: wall * 1000, monotonicMs: monotonic * 1000 };
    expect(hasSlept(platform, { wallMs: 0, monotonicMs: 0 }, now, 5_000)).toBe(slept);
  },
);
