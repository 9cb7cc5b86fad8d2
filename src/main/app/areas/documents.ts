/*
 * Builds the two translators that turn attached documents and images into text, and wraps them as
 * the preflights which the engine runs on a message. Both draw on the same readers, so one abort
 * at the stop reaches every extraction under way.
 */
import { resolveSettingsEnvValue } from "../../config/index.ts";
import {
  createDocumentTranslator,
  createVisionTranslator,
  type ExtractOptions,
  extractFileText,
  withRecognisedText,
} from "../../documents/index.ts";
import { resolveLiveFilePath } from "../../files/index.ts";
import { runDocumentPreflight, runVisionPreflight } from "../../runtime/index.ts";
import { getBundledPythonEnv } from "../../runtime-packs/index.ts";
import type { EngineServices } from "../../turn/index.ts";
import { inspectPath } from "../../workspace/index.ts";
import type { Application } from "../application.ts";
import type { ModelsArea } from "./models.ts";
import type { ServiceArea } from "./service.ts";
import type { WorkspaceIndexArea } from "./workspace-index.ts";

export interface DocumentsArea {
  /** Turn the attachments of a message into text for the model. */
  readonly preflights: Pick<EngineServices, "runVisionPreflight" | "runDocumentPreflight">;
}

export function wireDocuments(
  app: Application & ModelsArea & ServiceArea & WorkspaceIndexArea,
): DocumentsArea {
  const { lifeCycle, models, service, workspaceIndex } = app;
  const stopping = new AbortController();
  lifeCycle.onStop("document readers", () => stopping.abort());
  const readers = {
    livePathOf: resolveLiveFilePath,
    // Either signal ends the reading: the caller's, or the one for the application's stop. A
    // caller that passes none gets the stop signal twice, which does no harm.
    extractFileText: (path: string, { signal = stopping.signal, ...options }: Omit<ExtractOptions, "env">) =>
      extractFileText(path, {
        ...options,
        signal: AbortSignal.any([signal, stopping.signal]),
        env: getBundledPythonEnv(),
      }),
  };
  const documents = createDocumentTranslator({
    ...readers,
    inspectPath: (path) => inspectPath({ path }),
    indexPath: (path) => workspaceIndex.indexPath({ path }),
  });
  const vision = createVisionTranslator({
    livePathOf: resolveLiveFilePath,
    settingOf: (keys) => resolveSettingsEnvValue(keys, service.getRemoteRuntimeEnvSync),
    // Asked for at each use, so a key that arrives after the wiring is found. A missing one
    // becomes an empty string.
    mediaKey: () => models.getMediaProviderSpawnEnv().DASHSCOPE_API_KEY ?? "",
    fetch: service.proxyAwareFetch,
  });
  // Adds text recognition to the image translator with the same readers, so these extractions end
  // at the stop too.
  const images = withRecognisedText(vision, readers);
  return {
    preflights: {
      // The translator comes after the spread options, so one passed by a caller cannot replace
      // it.
      runVisionPreflight: (text, files, options) =>
        runVisionPreflight(text, files, { ...options, translator: images }),
      runDocumentPreflight: (text, files, options) =>
        runDocumentPreflight(text, files, { ...options, translator: documents, resolveLiveFilePath }),
    },
  };
}
