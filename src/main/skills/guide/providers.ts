import type { MediaModality, MediaOverview, SearchSettings } from "../../../shared/channels/index.ts";
import type { Locale } from "../../../shared/locales/index.ts";
import { fieldsOf, listOf, recordOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import TEXTS from "./provider-texts.json";

/** The user's choices of providers, as the settings know them. Each may throw. */
export interface ProviderSettings {
  listMediaProvidersPublic(): Pick<MediaOverview, "providers" | "serviceProvidersByModality">;
  getEffectiveMediaProviderChoices(): Record<MediaModality, { provider: string; source: string }>;
  /** Written by the service. */
  getMediaProviderContracts(): unknown;
  listSearchSettingsPublic(): SearchSettings;
}

interface MediaContext {
  /** Empty when none is selected. */
  readonly provider: string;
  readonly label: string;
  readonly source: string;
  readonly available: readonly string[];
  /** One line for each parameter that the selected provider takes. */
  readonly parameters: readonly string[];
}

/** All that a guide says of providers, so its JSON text tells whether a guide is out of date. */
export interface ProviderContext {
  readonly media: Partial<Record<MediaModality, MediaContext>> | null;
  readonly search: { readonly provider: string; readonly label: string } | null;
}

const MODALITIES: readonly MediaModality[] = ["image", "video", "speech"];

/** Settings that cannot be read count as nothing selected and nothing available. */
export function readProviderContext(settings: ProviderSettings): ProviderContext {
  return {
    media: orNothing(() => currentMediaProviderContext(settings)),
    search: orNothing(() => currentSearchProviderContext(settings)),
  };
}

function orNothing<Value>(read: () => Value): Value | null {
  try {
    return read();
  } catch (error) {
    getLogger("agent-guide").warn("providers left out of the guide: %s", errorMessage(error));
    return null;
  }
}

function currentMediaProviderContext(settings: ProviderSettings): ProviderContext["media"] {
  const { providers, serviceProvidersByModality } = settings.listMediaProvidersPublic();
  const choices = settings.getEffectiveMediaProviderChoices();
  const contracts = fieldsOf(fieldsOf(settings.getMediaProviderContracts()).contracts);
  const contextOf = (modality: MediaModality): MediaContext => {
    const { provider, source } = choices[modality];
    return {
      provider,
      label: labelOf(providers, provider),
      source,
      available: serviceProvidersByModality[modality],
      parameters: summarizeContractParams(fieldsOf(contracts[modality])[provider]),
    };
  };
  return Object.fromEntries(MODALITIES.map((modality) => [modality, contextOf(modality)]));
}

function currentSearchProviderContext(settings: ProviderSettings): ProviderContext["search"] {
  const { inUseId, providers } = settings.listSearchSettingsPublic();
  return inUseId ? { provider: inUseId, label: labelOf(providers, inUseId) } : null;
}

const labelOf = (providers: readonly { id: string; label: string }[], wanted: string) =>
  providers.find(({ id }) => id === wanted)?.label || wanted;

function summarizeContractParams(contract: unknown): string[] {
  const asText = (value: unknown) => (typeof value === "string" ? value : JSON.stringify(value));
  return Object.entries(fieldsOf(fieldsOf(contract).params)).flatMap(([name, value]) => {
    const spec = recordOf(value);
    if (!spec) return [];
    const values = listOf(spec.enum).map(asText);
    const fallback = asText(spec.default ?? "");
    const parts = [
      spec.type ? asText(spec.type) : "",
      spec.required === true ? "required" : "optional",
      fallback && `default \`${fallback}\``,
      values.length ? `values: ${values.join(", ")}` : "",
    ];
    return [`${name}: ${parts.filter(Boolean).join("; ")}`];
  });
}

/** Keeps the agent from assuming a vendor, or from changing to another by itself. Empty when there is none. */
export function buildConfiguredProviderSection({ media, search }: ProviderContext, locale: Locale): string {
  const hasMedia = Object.values(media ?? {}).some(({ provider, available }) => provider || available.length);
  if (!hasMedia && !search) return "";
  const texts = TEXTS[locale];
  return [
    `## ${texts.title}`,
    "",
    ...texts.rules.map((rule) => `- ${rule}`),
    ...MODALITIES.flatMap((modality) => mediaLines(texts.sections[modality], media?.[modality], locale)),
    ...(search ? [`- ${texts.search}: \`${search.provider}\` (${search.label})`] : []),
  ].join("\n");
}

function mediaLines(name: string, context: MediaContext | undefined, locale: Locale): string[] {
  const texts = TEXTS[locale];
  if (!context?.provider) {
    const available = context?.available.map((id) => `\`${id}\``).join(", ");
    return [`- ${name}: ${texts.notConfigured}${available ? `; available: ${available}` : ""}`];
  }
  const { provider, label, source, parameters } = context;
  return [
    `- ${name}: \`${provider}\` (${label}) — ${source === "own" ? "BYOK" : texts.configuredDefault}`,
    ...(parameters.length ? [`  - ${texts.contract}: ${parameters.join("; ")}`] : []),
  ];
}

/** What the index says of a skill that generates media, by the provider of the moment. Empty for other skills. */
export function mediaSkillIndexDescription(
  skillId: string,
  { media }: ProviderContext,
  locale: Locale,
): string {
  const modality = MODALITIES.find((kind) => skillId === `tovix-${kind}-generation`);
  if (!modality) return "";
  const texts = TEXTS[locale];
  const { provider = "", label = "", available = [] } = media?.[modality] ?? {};
  const inBrackets = locale === "zh-CN" ? `（${label}）` : ` (${label})`;
  const fillings: Record<string, string> = {
    kind: texts.kinds[modality],
    provider,
    label: label === provider ? "" : inBrackets,
  };
  const unselected = available.length ? texts.media.available : texts.media.none;
  return (provider ? texts.media.selected : unselected).replace(
    /\{(\w+)\}/g,
    (_, name) => fillings[name] ?? "",
  );
}
