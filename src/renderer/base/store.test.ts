/*
 * Checks how the page store delivers changes to its listeners, and how file sizes are written.
 */
import { expect, test, vi } from "vitest";
import { formatFileSize } from "./dom.ts";
import { createStore } from "./store.ts";

test("every listener hears every change, until it is taken away, also when another one fails", () => {
  const errors = vi.spyOn(console, "error").mockReturnValue();
  const store = createStore();
  const heard: boolean[] = [];
  store.on("isBusy", () => {
    throw new Error("broken");
  });
  const stop = store.on("isBusy", (value) => heard.push(value));
  store.set("isBusy", false);
  store.set("isBusy", true);
  stop();
  store.set("isBusy", false);
  // The failing listener is never removed, so it logs on all three sets, while the other hears
  // only the two before stop.
  expect([heard, store.get("isBusy"), errors.mock.calls.length]).toEqual([[false, true], false, 3]);
  errors.mockRestore();
});

// One byte short of a megabyte stays in KB and rounds to 1024.0; gigabytes are still written in
// MB.
test.each([
  [0, "0 B"],
  [1023, "1023 B"],
  [1536, "1.5 KB"],
  [1048575, "1024.0 KB"],
  [5 * 1024 ** 3, "5120.0 MB"],
])("%i bytes are written as %s", (bytes, text) => {
  expect(formatFileSize(bytes)).toBe(text);
});
