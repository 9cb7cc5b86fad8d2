import { errorMessage, getLogger, isPlainRecord, redactSecrets } from "../../base/index.ts";
import { unwrapSdkResult, withCallTimeout } from "./client-adapter.ts";
import type { EngineClient } from "./client-types.ts";
import type { SharedServer, UsageModel } from "./types.ts";
import { WARM_UP_MODEL } from "./warm-up-model.ts";

const log = getLogger("opencode-shared-server");
/** With a title of its own the engine asks no model for one. */
const THROWAWAY_TITLE = "tovix-warm-up-session";
const THROWAWAY_TIMEOUT_MS = 20_000;

const prompted = new WeakSet<SharedServer>();

/**
 * Starts the engine and makes it load what its first prompt in a folder would otherwise wait for: agents,
 * commands, models, tools and tool servers. The caller has checked that the engine may work in that folder.
 * Never fails: the first prompt merely takes longer.
 */
export async function warmUpEngine(
  server: SharedServer,
  directory: string,
  model: UsageModel | null,
): Promise<void> {
  const release = server.retainWork();
  try {
    await server.ensureStarted();
    const client = server.clientFor(directory);
    const { app, command, config, mcp, session, tool } = client;
    await Promise.all([
      app?.agents({}),
      command?.list({}),
      config?.providers({}),
      mcp?.status({}),
      model && tool?.list({ provider: model.providerID, model: model.modelID }),
    ]);
    if (!session || prompted.has(server)) return;
    prompted.add(server);
    await sendThrowawayPrompt(session).finally(() => deleteThrowawaySessions(client));
  } catch (error) {
    log.warn("engine warm-up for %s: %s", directory, redactSecrets(errorMessage(error)));
  } finally {
    release();
  }
}

type Sessions = NonNullable<EngineClient["session"]>;

/** Half a second of the engine's first prompt is work that only a prompt which reaches a model sets off. */
async function sendThrowawayPrompt(sessions: Sessions): Promise<void> {
  const atWork = unwrapSdkResult(await sessions.status({}), "session.status");
  // A real prompt came first, and has the engine to itself.
  if (isPlainRecord(atWork) && Object.keys(atWork).length > 0) return;
  const created = unwrapSdkResult(await sessions.create({ title: THROWAWAY_TITLE }), "session.create");
  if (!created) return;
  const sessionID = created.id;
  const answer = sessions.prompt?.({
    sessionID,
    model: WARM_UP_MODEL,
    parts: [{ type: "text", text: "Hi" }],
  });
  await withCallTimeout(Promise.resolve(answer), THROWAWAY_TIMEOUT_MS, "warm-up prompt").catch(
    async (error: unknown) => {
      await sessions.abort({ sessionID });
      throw error;
    },
  );
}

/** Also those of a start that ended in the middle of its warm-up, in whichever folder that was. */
async function deleteThrowawaySessions({ experimental, session: sessions }: EngineClient): Promise<void> {
  // The empty folder keeps the client from narrowing the search to its own.
  const answer = await experimental?.session?.list({ directory: "", search: THROWAWAY_TITLE });
  for (const session of unwrapSdkResult(answer, "session.list") ?? []) {
    if (session.title !== THROWAWAY_TITLE) continue;
    unwrapSdkResult(await sessions?.delete?.({ sessionID: session.id }), "session.delete");
  }
}
