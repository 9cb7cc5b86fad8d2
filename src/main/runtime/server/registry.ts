import { errorMessage, getLogger } from "../../base/index.ts";
import { enginesEnded } from "./engine-process.ts";
import { serveSignature } from "./profile.ts";
import { OpencodeSharedServer } from "./shared-server.ts";
import type { ServeProfile, SharedServer } from "./types.ts";

const log = getLogger("opencode-shared-server");

const servers = new Map<string, OpencodeSharedServer>();
/** The server whose profile was asked for last. */
let current: OpencodeSharedServer | null = null;

/** The server of a profile, not yet started when it is new. The one of another profile ends once it is idle. */
export function getSharedServer(profile: ServeProfile): SharedServer {
  const signature = serveSignature(profile);
  for (const [key, server] of servers) if (server.terminated) servers.delete(key);

  const known = servers.get(signature);
  if (known && known === current) return known;
  current?.retireWhenIdle();
  current = known ?? new OpencodeSharedServer(profile, tellListening);
  current.cancelRetirement();
  servers.set(signature, current);
  return current;
}

/** Any server that takes calls now; they all work on the same database. Starts none. */
export function listeningServer(): SharedServer | null {
  return [...servers.values()].findLast((server) => server.isListening) ?? null;
}

const listeners = new Set<() => void>();

/** Called whenever an engine has started. Gives the way to stop that. */
export function onServerListening(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function tellListening(): void {
  for (const listener of listeners) listener();
}

/** Ends all servers at quit. Completes when their processes are gone; whoever can't wait need not. */
export async function resetSharedServer(): Promise<void> {
  const ending = [...servers.values()];
  servers.clear();
  current = null;
  for (const server of ending) {
    try {
      server.terminate();
    } catch (error) {
      log.warn("ending an engine: %s", errorMessage(error));
    }
  }
  await enginesEnded();
}
