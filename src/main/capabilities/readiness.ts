/*
 * Works out which runtime packs a request calls for and how far they are in place. Planning starts
 * from keyword and file rules that need no registry, then adds stated capabilities and recommended
 * skills. Resolving takes such a plan with the current pack states and derives a status. Neither
 * keeps state, so a plan can be resolved again when the packs change.
 */
import { cleanList } from "./graph.ts";
import { fileFacts, Probe } from "./probe.ts";
import type {
  CapabilityReadiness,
  CapabilityReadinessPlan,
  PackStates,
  ReadinessRequest,
  SkillCapabilityNode,
} from "./types.ts";

interface Need {
  readonly id: string;
  readonly required?: string;
  readonly enhancements?: readonly string[];
  readonly fallback?: string;
}

function baselineNeeds({ text = "", files }: ReadinessRequest): Need[] {
  const probe = new Probe(text);
  const file = fileFacts(files);
  const browser = probe.has("localhost|截图|控制台|浏览器|playwright|browser|responsive|响应式");
  const pdf = file.pdf || probe.matches(/\bpdf\b/);
  const complexPdf = pdf && probe.has("复杂|版面|阅读顺序|表格结构|layout|reading order|table structure");
  // Phrases such as "compress video" suffice on their own, while a bare "compress" needs a media
  // file.
  const media =
    probe.has("转码|转换视频|裁剪视频|压缩视频|提取音频|合并音频|合并视频") ||
    probe.has("ffmpeg|transcode|convert video|trim video|compress video|extract audio") ||
    (file.media && probe.has("转换|裁剪|压缩|合并|提取|convert|trim|compress|merge|extract"));
  // For a complex layout pro-pdf is required, so it is not also listed as an enhancement.
  const enhancements = complexPdf ? ["large-document"] : ["large-document", "pro-pdf"];
  return [
    browser && { id: "browser-qa", required: "web-automation", fallback: "code-static-review" },
    pdf && { id: "pdf-read", enhancements, fallback: "bundled-pdf-extraction" },
    complexPdf && { id: "pdf-layout", required: "pro-pdf" },
    media && { id: "media-transform", required: "ffmpeg", fallback: "media-source-inspection" },
  ].filter((need) => need !== false);
}

/** What the request itself asks for, then what its intent contract and its recommended skills add. */
export function planReadiness(
  request: ReadinessRequest,
  skills: readonly SkillCapabilityNode[],
  isPack: (id: string) => boolean,
): Required<CapabilityReadinessPlan> {
  const needs = baselineNeeds(request);
  const stated = cleanList(request.intentContract?.neededCapabilities);
  const recommendedSkillIds = skills.map(({ id }) => id);
  // A stated capability becomes a required pack only if isPack accepts it; otherwise it stays in
  // capabilityIds alone.
  const requiredPackIds = cleanList([
    ...needs.flatMap(({ required }) => required ?? []),
    ...stated.filter(isPack),
  ]);
  // failOpen holds its steps joined by commas, so they are split again and trimmed. Packs of
  // recommended skills that are already required are left out of the enhancements.
  return {
    capabilityIds: cleanList([...needs.map(({ id }) => id), ...stated, ...recommendedSkillIds]),
    requiredPackIds,
    enhancementPackIds: cleanList([
      ...needs.flatMap(({ enhancements }) => enhancements ?? []),
      ...skills.flatMap((skill) => skill.requiredRuntimePacks).filter((id) => !requiredPackIds.includes(id)),
    ]),
    fallbackCapabilityIds: cleanList([
      ...needs.flatMap(({ fallback }) => fallback ?? []),
      ...skills.flatMap(({ failOpen }) => failOpen.split(",")),
    ]),
    recommendedSkillIds,
    source: skills.length ? "intent_and_catalog" : "baseline",
  };
}

/** Packs that would only improve the answer never change the status. */
export function resolveCapabilityReadiness(
  plan: CapabilityReadinessPlan,
  packs: PackStates,
): CapabilityReadiness {
  const isInstalled = (id: string) => packs.installedPackIds.has(id);
  const required = cleanList(plan.requiredPackIds);
  const absent = required.filter((id) => !isInstalled(id));
  const unavailablePackIds = required.filter((id) => packs.unavailablePackIds.has(id));
  // Looked for among absent packs, so one that is installed stays ready while it is being
  // installed again.
  const installingPackIds = absent.filter((id) => packs.installingPackIds.has(id));
  const missingRequiredPackIds = absent.filter(
    (id) => !installingPackIds.includes(id) && !unavailablePackIds.includes(id),
  );
  const refreshRequired = missingRequiredPackIds.length + installingPackIds.length > 0;
  // An unavailable pack outweighs one still being installed. If ffmpeg is required and in none of
  // the three sets, it is missing, refreshRequired is true and the status is preparing; with
  // nothing required it is ready.
  return {
    status: unavailablePackIds.length ? "degraded" : refreshRequired ? "preparing" : "ready",
    readyPackIds: required.filter(isInstalled),
    missingRequiredPackIds,
    missingEnhancementPackIds: cleanList(plan.enhancementPackIds).filter((id) => !isInstalled(id)),
    installingPackIds,
    unavailablePackIds,
    refreshRequired,
  };
}
