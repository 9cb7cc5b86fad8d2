/*
 * Serves the model settings: presets, the user's own connections, the gateway and the choice of
 * model. Changes to connections run through `change`, inside the engine's runner change, and a
 * successful one warms the engine up again. Listing answers from the present state and leaves
 * refreshes running behind it, which announce a new overview only if it differs. Choosing a model
 * goes straight to the router and bypasses `change`.
 */
import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import { assistantMembers, type Refusal } from "../../shared/channels/index.ts";
import { withinTime } from "../../shared/time-limit/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { type Models, REPAIR_TIMEOUT_MS } from "../models/index.ts";
import { KeyStoreUnavailableError } from "../secrets/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, flag, publish, record, serve, text } from "./serve.ts";

export interface ModelChannelContext extends Pick<ChannelContext, "engine"> {
  readonly shell: Pick<ChannelContext["shell"], "channels">;
  readonly sessions: Pick<ChannelContext["sessions"], "activeSessionId" | "findById">;
  readonly models: Models;
  warmUpEngine(): void;
}

/**
 * Shared by the callers that want a full refresh; each adds its own `reason`.
 */
const FULL_REFRESH = { force: true, timeoutMs: 45_000, repairManagedService: true };
/** A probe may take minutes. It goes on behind the answer. */
const PROBE_WAIT_MS = 15_000;

const log = getLogger("models");

/**
 * Saving and updating take the same shape. The context window arrives as text like the rest, and
 * the overlay may be null or left out.
 */
const customModel = fields({
  label: text,
  model: text,
  modelHaiku: text,
  modelSonnet: text,
  modelOpus: text,
  modelSubagent: text,
  description: text,
  baseUrl: text,
  contextWindow: text,
  apiKey: text,
  protocol: text,
  tlsSkipVerify: flag,
  withoutEncryption: flag,
  requestBodyOverlay: record.nullish(),
});

/** Answers a key store that does not take a new key by its code. */
export async function refuseWithoutKeyStore<Answer>(
  save: Promise<Answer>,
): Promise<Answer | Refusal<"KEY_STORE_UNAVAILABLE">> {
  try {
    return await save;
  } catch (error) {
    // Any other error goes on to the caller, so a failed probe or a programming mistake is not
    // reported as a key store problem.
    if (!(error instanceof KeyStoreUnavailableError)) throw error;
    log.warn(error.message);
    return { ok: false, error: error.code };
  }
}

/** The presets and the user's own connections. A change is refused while a turn runs, and ends the idle runners. */
export function registerModelChannels(context: ModelChannelContext): void {
  const { shell, sessions, engine, models } = context;
  const { channels } = shell;
  const { presets, customPresets } = models;
  const members = assistantMembers;
  const overview = () => ({ ok: true, ...presets.listPresetsPublic() }) as const;
  // The answer decides what follows: with `ok` false, be it from the change itself or from the
  // engine, no warm-up is started. For that reason the functions passed in return refusals instead
  // of throwing them.
  const change = async <Answer extends { readonly ok: boolean }>(make: () => Answer | Promise<Answer>) => {
    const answer = await engine.withRunnerChange(make, { liveEnv: false });
    // Other models mean another engine process, whose start the next message would wait for.
    if (answer.ok) context.warmUpEngine();
    return answer;
  };
  // Built anew for each probe, because the active session may be another one by then. Without an
  // active session there is no prompt to probe with, and the text is empty.
  const probeOptions = () => ({
    systemPromptProbeText: sessions.activeSessionId ? engine.readProbeText(sessions.activeSessionId) : "",
  });
  const repairActive = () =>
    customPresets.repairCustomPresetCompatibilityProfiles({
      activeOnly: true,
      timeoutMs: REPAIR_TIMEOUT_MS,
      ...probeOptions(),
    });

  serve(channels, members.listModels, []).with(() => {
    // Three tasks start without being waited for, and each catches its own errors, so none leaves
    // an unhandled rejection. Their comparisons overlap in time: a change made by one may be
    // noticed and announced by another as well.
    void behindTheAnswer(context, () =>
      engine.refreshRemoteConfigForSend({ ...FULL_REFRESH, reason: "model_settings" }),
    );
    void behindTheAnswer(context, () => models.openKeys());
    void behindTheAnswer(context, repairActive);
    return overview();
  });
  serve(channels, members.setActiveModel, [text]).with((presetId) =>
    change(async () => {
      const chosen = presets.setActivePreset(presetId);
      // A preset that is refused ends here, before any probe, and is answered as it came.
      if (!chosen.ok) return chosen;
      // The overview is taken after the wait. A repair that takes 4 seconds is therefore in the
      // answer, while one that takes 60 is cut off from it at 15 and reaches the page later
      // through `onModelsChanged`, if it changed the overview.
      await withinTime(behindTheAnswer(context, repairActive), PROBE_WAIT_MS, () => undefined);
      return overview();
    }),
  );

  // The key store refusal is formed inside `change`, which then sees `ok` false and skips the
  // warm-up.
  serve(channels, members.saveCustomModel, [customModel]).with((input) =>
    change(() => refuseWithoutKeyStore(customPresets.saveCustomPresetWithProbe(input, probeOptions()))),
  );
  serve(channels, members.updateCustomModel, [fields({ presetId: text, values: customModel })]).with(
    ({ presetId, values }) =>
      change(() =>
        refuseWithoutKeyStore(customPresets.updateCustomPresetWithProbe(presetId, values, probeOptions())),
      ),
  );
  serve(channels, members.deleteCustomModel, [text]).with((presetId) =>
    change(() => customPresets.deleteCustomPreset(presetId)),
  );
  const gateway = fields({ mode: text, baseUrl: text, apiKey: text, protocol: text, tlsSkipVerify: flag });
  serve(channels, members.setModelApiGateway, [gateway]).with((input) =>
    change(() => refuseWithoutKeyStore(presets.setApiGateway(input))),
  );
  serve(channels, members.diagnoseAndRestoreDefaultModel, []).with(() =>
    change(async () => {
      // Comes before the restore, so that the diagnosis works with the configuration just fetched.
      // If the fetch reports a failure, the restore still runs and the failure is passed on beside
      // its result.
      const refresh = await engine.refreshRemoteConfigForSend({
        ...FULL_REFRESH,
        reason: "model_diagnose_restore",
      });
      const modelConfigError = refresh.ok ? "" : refresh.error || "CONFIG_REFRESH_FAILED";
      return { ...presets.diagnoseAndRestoreDefaultModel(), modelConfigReady: refresh.ok, modelConfigError };
    }),
  );

  registerSelectionChannels(context);
}

/** Work that no answer depends on. Idle runners end, and the page hears of it, only if it changed something. */
async function behindTheAnswer({ shell, engine, models }: ModelChannelContext, work: () => Promise<unknown>) {
  // Everything here is compared before and after the work. It is a function so that both readings
  // are fresh.
  const engineSettings = () => [
    engine.buildLiveEngineEnvPatch(),
    models.resolveTovixEnv(),
    models.listRuntimeModelIds(),
  ];
  try {
    // Must be read before the work starts, or its changes would be in both readings and go
    // unnoticed.
    const before = { engine: engineSettings(), overview: models.presets.listPresetsPublic() };
    await work();
    // Reached only if the work did not throw. Engine settings and overview are compared
    // separately: a change in the overview alone is announced without ending runners.
    if (!isDeepStrictEqual(engineSettings(), before.engine)) engine.terminateIdleRunners();
    const overview = models.presets.listPresetsPublic();
    if (!isDeepStrictEqual(overview, before.overview))
      publish(shell.channels, assistantMembers.onModelsChanged, overview);
  } catch (error) {
    log.warn("the model settings were not brought up to date: %s", errorMessage(error));
  }
}

/** A selection touches no runner, so it may change while a turn runs: the next turn reads it. */
function registerSelectionChannels({
  shell: { channels },
  sessions,
  engine,
  models,
}: ModelChannelContext): void {
  // An empty id means that no conversation is named, which is allowed; only an id that finds no
  // session is unknown.
  const isUnknown = (sessionId: string) => sessionId !== "" && !sessions.findById(sessionId);

  serve(channels, assistantMembers.listModelSelection, [fields({ sessionId: text })]).with(
    async ({ sessionId }) => {
      if (isUnknown(sessionId)) return { ok: false, error: "SESSION_NOT_FOUND" };
      // A short wait, as the page is waiting for the list. The outcome is not looked at: if the
      // refresh reports a failure, the list is made from what is there.
      await engine.refreshRemoteConfigForSend({ timeoutMs: 1500, reason: "model_selection" });
      try {
        return { ok: true, ...models.router.listModelSelectionPublic(sessionId) };
      } catch (error) {
        log.warn("no list of models: %s", errorMessage(error));
        return { ok: false, error: "MODEL_CATALOG_UNAVAILABLE" };
      }
    },
  );
  // The selection passes the schema in any form, so judging it is left to the router.
  serve(channels, assistantMembers.setModelSelection, [
    fields({ selection: z.unknown(), sessionId: text }),
  ]).with(({ selection, sessionId }) =>
    isUnknown(sessionId)
      ? { ok: false, error: "SESSION_NOT_FOUND" }
      : models.router.setModelSelectionPreference(selection, sessionId),
  );
}
