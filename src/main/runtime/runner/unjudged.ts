import type { Judgement } from "../policy/index.ts";
import { failureText, log } from "./background.ts";

/** For a request whose judgement broke off. The engine would wait for ever for an answer. */
export function refusalAfter(error: unknown): Judgement {
  log.warn("permission request not judged: %s", failureText(error));
  const message =
    "This did not run, because the workbench could not tell what it would change. The user has not refused it: do the same in a plainer way, such as with full paths in place of variables.";
  return { verdict: "deny", message };
}
