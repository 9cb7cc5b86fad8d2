/*
 * Scores the skills of a registry against a request and turns the result into recommendations, a
 * readiness plan or a context text. Requests pass through scoresFor, which fetches the graph and
 * remembers one result; recommend then ranks it for the caller. The graph and that last result are
 * the state shared by the returned methods.
 */
import { errorMessage, getLogger } from "../base/index.ts";
import { focusedLines, overviewLines, withinBudget } from "./context-text.ts";
import { buildSkillGraph } from "./graph.ts";
import WORDS from "./keywords.json" with { type: "json" };
import { Probe } from "./probe.ts";
import { planReadiness, resolveCapabilityReadiness } from "./readiness.ts";
import { bestSkills, type SkillScore, scoreSkills } from "./relevance.ts";
import type {
  CapabilityRequest,
  CapabilityServices,
  CapabilitySources,
  SkillCapabilityNode,
} from "./types.ts";

const log = getLogger("capabilities");

export interface Capabilities extends CapabilityServices {
  /** Empty while the registry cannot be read. */
  listSkillCapabilityGraph(): readonly SkillCapabilityNode[];
  recommendSkillCapabilityGraph(
    request: CapabilityRequest & { readonly maxSkills?: number },
  ): readonly SkillCapabilityNode[];
}

export function createCapabilities(sources: CapabilitySources): Capabilities {
  const { loadBundledRegistry, packCatalogue } = sources;
  let graph: readonly SkillCapabilityNode[] = [];
  /** A turn's start asks four times about the same message. */
  let last: { readonly text: string; readonly names: string; readonly scores: SkillScore[] } | undefined;

  function listSkillCapabilityGraph(): readonly SkillCapabilityNode[] {
    try {
      // Tried again on each call while the graph is empty, so a registry that fails now can still
      // be read later. Once filled, the graph is kept.
      if (graph.length === 0) graph = buildSkillGraph(loadBundledRegistry()?.skills ?? [], sources);
    } catch (error) {
      log.warn("no skill capability graph: %s", errorMessage(error));
    }
    return graph;
  }

  function scoresFor(request: CapabilityRequest): SkillScore[] {
    const { text = "", files = [] } = request;
    // Of the request, only the text and these names affect scores, so calls with other active
    // skills or limits can share a result. An empty result is not reused, or a failed registry
    // read would stick.
    const names = files.map((file) => file.name || file.path).join("\n");
    if (last?.text !== text || last.names !== names || last.scores.length === 0)
      last = { text, names, scores: scoreSkills(listSkillCapabilityGraph(), request) };
    return last.scores;
  }

  const recommend = (request: CapabilityRequest, limit = 8) =>
    bestSkills(scoresFor(request), request.activeSkillIds ?? [], limit);

  return {
    listSkillCapabilityGraph,
    resolveCapabilityReadiness,
    recommendSkillCapabilityGraph: (request) => recommend(request, request.maxSkills),

    // Active skills are cleared so that the plan does not shift with what is already in use; at
    // most eight skills take part.
    planCapabilityReadiness: (request) =>
      planReadiness(request, recommend({ ...request, activeSkillIds: [] }), (id) =>
        Object.hasOwn(packCatalogue?.PACK_SPECS ?? {}, id),
      ),

    compactCapabilityContext({ maxChars = 4000, maxSkills = 16, ...request }) {
      // Text of blanks alone counts as no request and gets the general view, unless a file is
      // attached.
      const hasFocus = request.text?.trim() || request.files?.length;
      const lines = hasFocus
        ? focusedLines(recommend(request, maxSkills), listSkillCapabilityGraph())
        : overviewLines(listSkillCapabilityGraph(), maxSkills);
      return withinBudget(lines, maxChars);
    },

    shouldInjectCapabilityContext(request) {
      const { text = "", files, dependencyAdvisory, turnPolicy } = request;
      if (files?.length || dependencyAdvisory?.text) return true;
      if (turnPolicy?.rigor === "grounded" || turnPolicy?.rigor === "coverage") return true;
      return (
        new Probe(text).has(WORDS.operation) ||
        scoresFor(request).some(({ score, isHinted }) => isHinted || score > 0)
      );
    },
  };
}
