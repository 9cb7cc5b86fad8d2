import type { BrowserProtocol } from "../internal.ts";

/** The browser refuses the page whatever is not named here. */
const PAGE_PERMISSIONS = [
  "notifications",
  "idleDetection",
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
  "audioCapture",
];

/** Grants our own page, and no other origin, what its services need without asking the user. */
export async function grantPagePermissions(protocol: BrowserProtocol | null): Promise<void> {
  if (!protocol) return;
  const { result } = await protocol.command<{ result: { value?: unknown } }>("Runtime.evaluate", {
    expression: "location.origin",
    returnByValue: true,
  });
  if (typeof result.value !== "string") throw new Error("The page has no origin to grant permissions to.");
  await protocol.command("Browser.grantPermissions", {
    origin: result.value,
    permissions: PAGE_PERMISSIONS,
  });
}
