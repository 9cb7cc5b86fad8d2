import type { LoginResult } from "./api-login.ts";

/** Most systems lock an account after a few wrong passwords, and a model repeats a failed call at once. */
const PAUSE_AFTER_REFUSAL_MS = 15 * 60_000;

/** The sign-ins with stored logins, each under a key that changes when the user saves the login anew. */
export class LoginAttempts {
  readonly #attempts = new Map<string, { readonly result: Promise<LoginResult>; holdsUntil: number }>();

  /** Calls that come while one runs share it: on some systems a second login ends the first. */
  attempt(key: string, signIn: () => Promise<LoginResult>): Promise<LoginResult> {
    for (const [old, { holdsUntil }] of this.#attempts)
      if (holdsUntil <= Date.now()) this.#attempts.delete(old);
    const known = this.#attempts.get(key);
    if (known) return known.result;
    const attempt = {
      holdsUntil: Number.POSITIVE_INFINITY,
      result: signIn().then((result) => {
        // No answer, or a failure of the server, says nothing about the password.
        const wasRefused = !result.ok && result.status > 0 && result.status < 500;
        attempt.holdsUntil = wasRefused ? Date.now() + PAUSE_AFTER_REFUSAL_MS : 0;
        return result;
      }),
    };
    this.#attempts.set(key, attempt);
    return attempt.result;
  }
}
