/*
 * Renders capability data as lines of text and cuts them to a size limit. With a request, the
 * office guides and the recommended skills come before the platform routes; without one, shortened
 * routes come first and a ranked choice of skills follows. Both ways pass skills through
 * graphLines, which drops those without a guide, and withinBudget joins the lines it is given.
 */
import { cleanList } from "./graph.ts";
import CATALOGUE from "./platform-capabilities.json" with { type: "json" };
import { byId, FORMAT_SKILL_IDS } from "./relevance.ts";
import type { PlatformCapability, SkillCapabilityNode } from "./types.ts";

export const BASE_CAPABILITIES: readonly PlatformCapability[] = CATALOGUE;

const HEADING = "Tovix chat-native capabilities:";
const ROUTES_HEADING = "Supporting platform routes:";
const TRUNCATED = "\n[capabilities truncated]";
/**
 * The floor keeps room for text before the marker of 25 characters: at 500, a cut leaves 475 of
 * the original.
 */
const MIN_CHARS = 500;

/**
 * Keyed by the id of a platform capability; overviewLines falls back to the title for an id
 * without an entry.
 */
const SHORT_ROUTES: Readonly<Record<string, string>> = {
  "dependency.install":
    "runtime_pack_list/runtime_pack_install; Do not invoke OpenCode native `skill <id>` for catalog skills including tovix-* and anthropics-*; Long installs must run through tovix_process_jobs; fail open: continue with bundled capabilities.",
  "process.job":
    "use tovix_process_jobs job_start/job_status/job_logs for long work; fail open to foreground tools.",
};

const LEADING_SKILL_IDS = [
  "tovix-office-intent",
  "tovix-runtime-packs",
  "tovix-app-builder",
  "tovix-research-synthesis",
  "tovix-mail-assistant",
  "tovix-browser-qa",
  "tovix-coding-core",
  "tovix-creative-director",
];
const RANKED_IDS = [...LEADING_SKILL_IDS, ...FORMAT_SKILL_IDS];

/**
 * A listed id ranks by its place, so tovix-app-builder gets 2. With 13 listed ids, an unlisted
 * router gets 13, a quality skill 14 and the others 15.
 */
function rankOf({ id, kind }: SkillCapabilityNode): number {
  if (RANKED_IDS.includes(id)) return RANKED_IDS.indexOf(id);
  return RANKED_IDS.length + (kind === "router" ? 0 : kind === "quality" ? 1 : 2);
}

/** Of skills whose guide is there to be read. */
function graphLines(nodes: readonly SkillCapabilityNode[]): string[] {
  const list = (name: string, items: readonly string[]) =>
    items.length ? ` ${name}=${items.join(",")}` : "";
  // Reading guidePath looks the guide up again, so it is taken once per node here, and a null
  // drops the line.
  const lines = nodes.flatMap(({ id, kind, intents, requiredRuntimePacks, verification, guidePath }) => {
    if (!guidePath) return [];
    const checks = verification.required ? cleanList(verification.methods).slice(0, 3) : [];
    const traits = list("intents", intents) + list("packs", requiredRuntimePacks) + list("verify", checks);
    return `- ${id} [${kind}]${traits} guide=${guidePath}`;
  });
  return lines.length > 0 ? ["Skill capability graph (catalog guides, not native skills):", ...lines] : [];
}

/** Always there: a request for a file need not name its kind, nor in words that any list knows. */
function officeGuideLines(graph: readonly SkillCapabilityNode[]): string[] {
  // A format skill that is not in the graph or has no guide yields an empty list, which flatMap
  // removes.
  const guides = FORMAT_SKILL_IDS.flatMap((id) => graph.find((node) => node.id === id)?.guidePath ?? []);
  if (guides.length === 0) return [];
  const advice = "Guides for office files. Before you make or change one, read the guide of its kind:";
  return [advice, ...guides.map((guide) => `- ${guide}`)];
}

/** For a request: its skills come first, since the end may be cut off. */
export const focusedLines = (
  recommended: readonly SkillCapabilityNode[],
  graph: readonly SkillCapabilityNode[],
): string[] => [
  HEADING,
  ...officeGuideLines(graph),
  ...graphLines(recommended),
  ROUTES_HEADING,
  ...BASE_CAPABILITIES.map(
    ({ id, title, route, failOpen }) => `- ${id}: ${title}. Route: ${route} Fail-open: ${failOpen}`,
  ),
];

/** Without a request: the skills from which most work starts. */
export function overviewLines(graph: readonly SkillCapabilityNode[], maxSkills: number): string[] {
  // Filtering makes a new array, so the sort leaves the shared graph in its order. The limit
  // counts skills before graphLines drops those without a guide, so fewer lines may appear.
  const nodes = graph
    .filter(
      ({ id, kind, category }) =>
        kind === "router" ||
        category === "office" ||
        id.startsWith("tovix-runtime") ||
        LEADING_SKILL_IDS.includes(id),
    )
    .sort((left, right) => rankOf(left) - rankOf(right) || byId(left, right))
    .slice(0, Math.max(0, maxSkills));
  const routes = BASE_CAPABILITIES.map(
    ({ id, title }) => `- ${id}: ${SHORT_ROUTES[id] ?? `${title}; fail open.`}`,
  );
  return [HEADING, ROUTES_HEADING, ...routes, ...graphLines(nodes)];
}

export function withinBudget(lines: readonly string[], maxChars: number): string {
  const budget = Math.max(MIN_CHARS, maxChars);
  const text = lines.join("\n");
  return text.length > budget ? text.slice(0, budget - TRUNCATED.length) + TRUNCATED : text;
}
