/*
 * Ties voice dictation to the page: what the dictation reports is published as assistant events,
 * and requests come in through the voice channels.
 */
import { assistantMembers } from "../../../shared/channels/index.ts";
import { publish, registerVoiceChannels } from "../../channels/index.ts";
import { resolveRecognizer, VoiceDictation } from "../../voice/index.ts";
import type { Application } from "../application.ts";
import type { ModelsArea } from "./models.ts";
import type { ServiceArea } from "./service.ts";

export function wireVoice(app: Application & ModelsArea & ServiceArea): void {
  const { shell, lifeCycle, models, service } = app;
  const dictation = new VoiceDictation((event) =>
    publish(shell.channels, assistantMembers.onVoiceDictationEvent, event),
  );
  // Runs when a recognizer is asked for. The keys must be opened first, since the media
  // environment is read from them synchronously afterwards.
  registerVoiceChannels(shell.channels, dictation, async () => {
    await models.openKeys();
    return resolveRecognizer(
      service.getRemoteRuntimeEnvSync(),
      models.getMediaProviderSpawnEnv().DASHSCOPE_API_KEY ?? "",
    );
  });
  lifeCycle.onStop("dictation", () => dictation.close());
}
