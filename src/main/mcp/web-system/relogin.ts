import { bridgeRequestOf, RELOGIN_ROUTE } from "../../../shared/connector-bridge/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";

const UNAVAILABLE = "RELOGIN_UNAVAILABLE";

/**
 * Has the main process sign in again and renew the session file; the password never comes here. Answers the code of
 * what prevented it, and the empty text when it worked.
 */
export async function bridgeRelogin(
  env: NodeJS.ProcessEnv,
  url: string,
  sessionStatePath: string,
): Promise<string> {
  const requestTo = bridgeRequestOf(env);
  if (!requestTo) return UNAVAILABLE;
  try {
    const answer = await fetch(...requestTo(RELOGIN_ROUTE, { url, sessionStatePath }));
    const { ok, code } = fieldsOf(await answer.json());
    return ok === true ? "" : textOf(code) || UNAVAILABLE;
  } catch {
    return UNAVAILABLE;
  }
}
