/*
 * Pins the free-space check at its limit and for a volume that can't be read.
 */
import { afterEach, expect, test, vi } from "vitest";
import { checkSendDiskSpace } from "./send-blocker.ts";

afterEach(() => void vi.unstubAllEnvs());

// The comparison is strict: 99 MiB is below the limit, exactly 100 MiB is not.
test.each([
  [99, { error: "LOW_DISK_SPACE", detail: "" }],
  [100, null],
])("a volume with %d MiB left", (mebibytes, blocker) => {
  vi.stubEnv("TOVIX_USER_DATA_DIR", "/data");
  expect(checkSendDiskSpace(() => ({ bavail: mebibytes, bsize: 1024 * 1024 }))).toEqual(blocker);
});

test("a volume that can't be asked blocks nothing", () => {
  vi.stubEnv("TOVIX_USER_DATA_DIR", "/no/such/folder");
  expect(checkSendDiskSpace()).toBeNull();
});
