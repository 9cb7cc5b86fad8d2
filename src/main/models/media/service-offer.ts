/*
 * Works out which media providers, selection and contracts the service brings, from its stored
 * configuration and its runtime environment. The selection is read first, because its provider
 * lists narrow the providers that are then found by their keys. Ids unknown for a modality are
 * dropped on the way, so what comes out names known providers.
 */
import type { MediaModality, MediaOverview } from "../../../shared/channels/index.ts";
import { fieldsOf, isPlainRecord, type LooseRecord, listOf, recordOf } from "../../../shared/values/index.ts";
import type { ProductEnvironment } from "../../config/index.ts";
import type { RemoteModelConfig } from "../remote.ts";
import {
  byModality,
  findProvider,
  MEDIA_PROVIDERS,
  MODALITY_NAMES,
  SERVICE_PROVIDER_ID,
} from "./providers.ts";

/** What the service offers of media at this moment. */
export type ServiceOffer = Pick<
  MediaOverview,
  "serviceProvidersByModality" | "serviceSelection" | "serviceContracts"
>;

export function readServiceOffer(remote: RemoteModelConfig): ServiceOffer {
  // Without a media record the selection is null too, and the environment alone decides which
  // providers count as enabled.
  const media = recordOf(remote.getRemoteEffectiveConfigSync()?.media);
  const env = remote.getRemoteRuntimeEnvSync();
  const selection = media && remoteMediaSelection(media);
  return {
    serviceProvidersByModality: byModality((modality) =>
      serviceEnabledProviders(modality, env, selection?.[modality].providers ?? []),
    ),
    serviceSelection: selection,
    serviceContracts: remoteMediaContracts(media),
  };
}

function remoteMediaSelection(media: LooseRecord) {
  return byModality((modality) => {
    const listed = fieldsOf(media[modality]);
    return {
      providers: listOf(listed.providers).flatMap((id) => findProvider(id, modality)?.id ?? []),
      default: findProvider(listed.default, modality)?.id ?? "",
    };
  });
}

function remoteMediaContracts(media: LooseRecord | null): LooseRecord | null {
  const block = fieldsOf(media?.contracts);
  // Passed on whole, version included, and only for the number 1: a text "1" or another version
  // gives null.
  return block.schemaVersion === 1 && isPlainRecord(block.contracts) ? block : null;
}

function serviceEnabledProviders(
  modality: MediaModality,
  env: ProductEnvironment,
  listed: string[],
): string[] {
  // One filled key of a provider is enough. An empty list restricts nothing, and the result keeps
  // the order of MEDIA_PROVIDERS, not that of the list.
  const withKeys = MEDIA_PROVIDERS.filter(
    ({ id, modalities, serviceKeys }) =>
      modalities.includes(modality) &&
      serviceKeys.some((key) => env[key]) &&
      (!listed.length || listed.includes(id)),
  ).map(({ id }) => id);
  return tovixMediaConfigured(modality, env) ? [SERVICE_PROVIDER_ID, ...withKeys] : withKeys;
}

function tovixMediaConfigured(modality: MediaModality, env: ProductEnvironment): boolean {
  const words = [modality.toUpperCase(), MODALITY_NAMES[modality].suffix];
  // The bare BASE_URL holds for every modality, so TOVIX_MEDIA_BASE_URL alone turns the service on
  // for all of them; the other endings concern one modality.
  const endings = ["BASE_URL", ...words.flatMap((word) => [`${word}_ENDPOINT`, `${word}_BASE_URL`])];
  return endings.some((ending) => env[`TOVIX_MEDIA_${ending}`] || env[`TOVIX_GPU_${ending}`]);
}
