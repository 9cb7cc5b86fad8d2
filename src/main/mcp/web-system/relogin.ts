import { bridgeRequestOf, RELOGIN_ROUTE } from "../../../shared/connector-bridge/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";

/** True when the main process has signed in again and renewed the session file. The password never comes here. */
export async function bridgeRelogin(
  env: NodeJS.ProcessEnv,
  url: string,
  sessionStatePath: string,
): Promise<boolean> {
  const requestTo = bridgeRequestOf(env);
  if (!requestTo) return false;
  try {
    const answer = await fetch(...requestTo(RELOGIN_ROUTE, { url, sessionStatePath }));
    return fieldsOf(await answer.json()).ok === true;
  } catch {
    // The call then answers its own failure, which says that the login has expired.
    return false;
  }
}
