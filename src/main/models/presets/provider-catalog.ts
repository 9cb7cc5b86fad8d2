import type { ModelOverview } from "../../../shared/channels/index.ts";
import {
  fieldsOf,
  firstText,
  type LooseRecord,
  listOf,
  recordsOf,
  textOf,
} from "../../../shared/values/index.ts";
import { readJsonFile } from "../../base/index.ts";
import { findResource } from "../../config/index.ts";

type ProviderCatalogEntry = ModelOverview["catalog"][number];

function bundledProviders(): LooseRecord[] {
  const file = findResource("model-catalog.json");
  const read = file ? readJsonFile(file) : null;
  return recordsOf(read?.state === "ok" ? fieldsOf(read.value).providers : null);
}

function getBundledProviderCatalog(): ProviderCatalogEntry[] {
  return bundledProviders()
    .map((provider) => ({
      id: textOf(provider.id),
      label: firstText(provider.label, provider.id),
      baseUrl: textOf(provider.baseUrl),
      keysUrl: textOf(provider.keysUrl),
      protocol: provider.protocol === "anthropic" ? "anthropic" : "openai",
      models: listOf(provider.models)
        .map((model) => firstText(model, fieldsOf(model).id))
        .filter(Boolean),
    }))
    .filter(({ id, baseUrl, models }) => id && baseUrl && models.length > 0);
}

/** The providers that ship, in their order. The service has the last word on each, and may add more. */
export function mergedProviderCatalog(ofService: readonly ProviderCatalogEntry[]): ProviderCatalogEntry[] {
  const providers = [...getBundledProviderCatalog(), ...ofService];
  return [...new Map(providers.map((provider) => [provider.id, provider])).values()];
}

/** Gateways put the provider before the name: "maker/model". */
const nameOf = (modelId: unknown) => textOf(modelId).toLowerCase().split("/").at(-1) ?? "";

let seeingModels: ReadonlyMap<string, boolean> | null = null;

/** Whether the model sees pictures, by the catalogue that ships. Null for a model that is not in it. */
export function catalogueSaysItSees(modelId: string): boolean | null {
  seeingModels ??= new Map(
    bundledProviders()
      .flatMap(({ models }) => recordsOf(models))
      .map(({ id, attachment }) => [nameOf(id), attachment === true]),
  );
  return seeingModels.get(nameOf(modelId)) ?? null;
}
