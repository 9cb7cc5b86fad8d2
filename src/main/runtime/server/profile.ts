import { sha256Hex } from "../../base/index.ts";
import type { ServeProfile } from "./types.ts";

/** Names a folder of one conversation, so it must not tell profiles apart. */
const CONVERSATION_KEY = "CLAUDE_CONFIG_DIR";

/** A port is complete only once something follows it: the line may arrive in pieces. */
const LISTENING_LINE = /listening on\s+https?:\/\/([^\s:]+):(\d{2,5})(?=\D)/i;

export function normalizeProfileEnv(env: ServeProfile["env"]): Record<string, string> {
  const entries = Object.entries(env).filter(([key]) => key !== CONVERSATION_KEY);
  return Object.fromEntries(entries.map(([key, value]) => [key, String(value ?? "")]));
}

/**
 * The identity text of a profile. Any difference in executable, database, configuration text or environment
 * makes another profile, and so another engine process.
 */
export function serveSignature(profile: ServeProfile): string {
  const env = normalizeProfileEnv(profile.env);
  // Written member by member, since a JSON object would move names that look like numbers to the front.
  const members = Object.keys(env)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${JSON.stringify(env[key])}`);
  return JSON.stringify({
    cmd: profile.serverCommand || "",
    dataDir: profile.dataDir || "",
    cfg: profile.configContent || "",
    env: sha256Hex(`{${members.join(",")}}`),
  });
}

export function parseListeningPort(text: string): { host: string; port: number } | null {
  const [, host, port] = LISTENING_LINE.exec(text) ?? [];
  return host && port ? { host, port: Number(port) } : null;
}
