import path from "node:path";
import { bridgeRequestOf, RELOGIN_ROUTE } from "../../../shared/connector-bridge/index.ts";
import { fieldsOf, numberOf, textOf } from "../../../shared/values/index.ts";
import { jsonOf, send, type Terminal } from "../../base/index.ts";

interface SavedLogin {
  readonly signedIn: boolean;
  /** What the user has to know of a saved login that was tried in vain. */
  readonly whyNot: string;
}

/** The main process signs in with the stored password, which this process never sees, and writes the file. */
export async function signInWithSavedLogin(
  { env, cwd }: Terminal,
  url: string,
  sessionPath: string,
): Promise<SavedLogin> {
  const requestTo = bridgeRequestOf(env);
  if (!requestTo) return { signedIn: false, whyNot: "" };
  const [route, options] = requestTo(RELOGIN_ROUTE, {
    url,
    sessionStatePath: path.resolve(cwd, sessionPath),
  });
  const answer = fieldsOf(await send({ url: route, ...options }).then(jsonOf, () => null));
  const { ok, updated, code, status } = answer;
  if (ok === true) return { signedIn: (numberOf(updated) ?? 0) > 0, whyNot: "" };
  const answered = status ? `: the system answered with the status ${status}` : "";
  const whyNot: Readonly<Record<string, string>> = {
    RELOGIN_FAILED: `The saved website login was tried and did not work${answered}. `,
    RELOGIN_WANTS_MORE: "The sign-in page asks for more than the saved name and password, such as a code. ",
  };
  return { signedIn: false, whyNot: whyNot[textOf(code)] ?? "" };
}
