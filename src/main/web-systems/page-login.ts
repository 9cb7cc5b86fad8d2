import { spawn } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import { text } from "node:stream/consumers";
import { fieldsOf, parseJson, textOf } from "../../shared/values/index.ts";
import { normalizeDomain, type StorageState, storageStateOf } from "../../shared/web-systems/index.ts";
import { builtScriptsDir } from "../config/index.ts";
import type { CredentialWithSecret } from "./credential-store.ts";

const LIMIT_MS = 90_000;

/** The session, or why there is none: the program's own word, empty when it could not run. */
export type PageLogin = (credential: CredentialWithSecret) => Promise<StorageState | string>;

/** In a browser without a window, whose program gets the login by its standard input. */
export const createPageLogin =
  (env: () => Readonly<Record<string, string>>): PageLogin =>
  async ({ domain, loginUrl, username, password }) => {
    const program = path.join(builtScriptsDir(), "sign_in_on_page.cjs");
    const child = spawn(process.execPath, [program], {
      env: env(),
      stdio: ["pipe", "pipe", "ignore"],
      windowsHide: true,
      timeout: LIMIT_MS,
    });
    child.stdin.on("error", () => undefined);
    const allowedDomains = [domain, loginUrl].map(normalizeDomain);
    child.stdin.end(JSON.stringify({ loginUrl, allowedDomains, username, password }));
    const [answer] = await Promise.all([text(child.stdout), once(child, "close")]);
    const { ok, state, obstacle } = fieldsOf(parseJson(answer));
    return ok === true ? storageStateOf(state) : textOf(obstacle);
  };
