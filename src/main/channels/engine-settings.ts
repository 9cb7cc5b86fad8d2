/*
 * Serves the settings pages for engines, permission modes, search and media providers. Reading
 * channels answer with the public lists of the services, while most changes are handed as a
 * callback to withRunnerChange, which decides whether and when they run. The permission mode takes
 * its own way through applyPermissionModeLive.
 */
import { assistantMembers } from "../../shared/channels/index.ts";
import { withinTime } from "../../shared/time-limit/index.ts";
import { listPermissionsPublic } from "../preferences/index.ts";
import { listEnginesPublic, setEngine, tryConfinement } from "../runtime/index.ts";
import { type ModelChannelContext, refuseWithoutKeyStore } from "./models.ts";
import { fields, flag, record, serve, text } from "./serve.ts";

/** The settings open at once. What the service or the key store says later shows at the next opening. */
const MEDIA_WAIT_MS = 100;

/** Engine, permission mode, search and media. Every change is refused while a turn runs. */
export function registerEngineSettingsChannels({
  shell: { channels },
  engine,
  models,
}: ModelChannelContext): void {
  const members = assistantMembers;
  const { media, search } = models;

  serve(channels, members.listEngines, []).with(() => ({ ok: true, ...listEnginesPublic() }));
  // The list is read after the engine was set, within the same callback, so the answer shows the
  // new choice next to the result of setting it.
  serve(channels, members.setActiveEngine, [text]).with((engineId) =>
    engine.withRunnerChange(() => ({ ...setEngine(engineId), ...listEnginesPublic() }), { liveEnv: false }),
  );

  serve(channels, members.listPermissions, []).with(async () => ({
    ok: true,
    ...listPermissionsPublic(),
    confinesCommands: await tryConfinement(),
  }));
  serve(channels, members.setActivePermission, [text]).with(async (modeId) => {
    const answer = await engine.applyPermissionModeLive(modeId);
    // Whether commands can be confined is tried only when the mode was accepted. A refusal goes
    // back as it is.
    return answer.ok ? { ...answer, confinesCommands: await tryConfinement() } : answer;
  });

  serve(channels, members.listSearchSettings, []).with(() => ({
    ok: true,
    ...search.listSearchSettingsPublic(),
  }));
  serve(channels, members.setSearchProvider, [text]).with((providerId) =>
    engine.withRunnerChange(() => search.setSearchProvider(providerId)),
  );
  serve(channels, members.setSearxngUrl, [text]).with((url) =>
    engine.withRunnerChange(() => search.setSearxngUrl(url)),
  );

  serve(channels, members.listMediaProviders, []).with(async () => {
    // Started without waiting, so that the refresh and the opening of the keys run side by side
    // and share one time limit.
    const refresh = engine.refreshRemoteConfigForSend({ force: true, reason: "media_provider_settings" });
    await withinTime(Promise.all([refresh, models.openKeys()]), MEDIA_WAIT_MS, () => undefined);
    // Read after the wait, so it shows whatever has arrived by then, be it complete or not.
    return { ok: true, ...media.listMediaProvidersPublic() };
  });
  serve(channels, members.setMediaChoice, [fields({ modality: text, source: text, provider: text })]).with(
    ({ modality, source, provider }) =>
      engine.withRunnerChange(() => media.setModalityChoice(modality, source, provider)),
  );
  // Missing values are passed on as an empty object. The result goes through refuseWithoutKeyStore
  // inside the callback, so a refusal is the answer of the change itself.
  serve(channels, members.setMediaProviderKey, [
    fields({ provider: text, values: record.nullish(), withoutEncryption: flag }),
  ]).with(({ provider, values, withoutEncryption }) =>
    engine.withRunnerChange(() =>
      refuseWithoutKeyStore(media.setProviderKey(provider, values ?? {}, { withoutEncryption })),
    ),
  );
}
