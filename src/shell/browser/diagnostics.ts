/*
 * Turns the page's console calls, uncaught exceptions, log entries and failed loads into text for
 * the caller's `report`. The listeners are registered before the last step enables two of the
 * protocol's domains, because enabling them makes the browser send what it has collected so far.
 */
import type { BrowserProtocol } from "../internal.ts";

interface Place {
  url?: string;
  lineNumber?: number;
}

interface ConsoleCall {
  type: string;
  args: { value?: unknown; description?: string }[];
  stackTrace?: { callFrames: Place[] };
}

interface PageException {
  exceptionDetails: Place & { text: string; exception?: { description?: string } };
}

/** Forwards what the page's developer tools would show, one line each. */
export async function reportDiagnostics(
  protocol: BrowserProtocol,
  report: (line: string) => void,
): Promise<void> {
  // The protocol counts lines from 0, so 4 is printed as 5. A missing line becomes -1 + 1, which
  // prints 0.
  const print = (level: string, text: string, place: Place = {}) =>
    report(`[renderer:${level}] ${text} (${place.url ?? ""}:${(place.lineNumber ?? -1) + 1})`);
  protocol.onEvent("Runtime.consoleAPICalled", ({ type, args, stackTrace }: ConsoleCall) => {
    // An error or object has its readable form in `description`. Plain strings go in without
    // quotes, so `console.log("a", true)` gives "a true".
    const texts = args.map(
      ({ value, description }) => description ?? (typeof value === "string" ? value : JSON.stringify(value)),
    );
    print(type, texts.join(" "), stackTrace?.callFrames[0]);
  });
  protocol.onEvent("Runtime.exceptionThrown", ({ exceptionDetails }: PageException) => {
    print("error", exceptionDetails.exception?.description ?? exceptionDetails.text, exceptionDetails);
  });
  protocol.onEvent("Log.entryAdded", ({ entry }: { entry: Place & { level: string; text: string } }) => {
    print(entry.level, entry.text, entry);
  });
  protocol.onEvent(
    "Page.frameNavigated",
    ({ frame }: { frame: { parentId?: string; unreachableUrl?: string } }) => {
      // Only the main frame has no parent, so a failed frame inside the page is not reported.
      if (!frame.parentId && frame.unreachableUrl) report(`[did-fail-load] ${frame.unreachableUrl}`);
    },
  );
  await Promise.all([protocol.command("Runtime.enable"), protocol.command("Log.enable")]);
}
