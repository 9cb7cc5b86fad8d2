/*
 * Rates each skill of the graph for one request and picks the best. scoreSkills turns the request
 * into facts, looks up fixed points by skill id and adds what matching hints and the skill's kind
 * earn. bestSkills keeps scores above zero, favours active skills and sorts. As the two are
 * separate, scores can be reused while active skills and limits change.
 */
import { hintMatcher } from "./hints.ts";
import { type QueryFacts, queryFacts } from "./query-facts.ts";
import type { CapabilityRequest, SkillCapabilityNode } from "./types.ts";

/** The skills of one file format each, in the order in which they are listed. */
export const FORMAT_SKILL_IDS = [
  "tovix-xlsx",
  "tovix-docx",
  "tovix-pdf",
  "tovix-pptx",
  "tovix-doc-coauthoring",
];

/**
 * Small beside the points, so it settles close cases: an active skill at 150 draws level with one
 * at 160, and the id decides.
 */
const ACTIVE_BONUS = 10;
const KIND_BONUS = 20;
/** A format's skill that nothing speaks for stays out, whatever its kind earns. */
const UNASKED_FORMAT_PENALTY = 20;

const when = (condition: boolean, points: number) => (condition ? points : 0);

/** A request for a program that merely speaks of tables or documents. */
const isOfficeApp = (facts: QueryFacts) => facts.appCreate && !facts.sourceOfficeFile;

function officePoints(facts: QueryFacts): Record<string, number> {
  const { probe, pdf, xlsx, pptx, docx, office } = facts;
  // A program request without an Office file blanks the office, spreadsheet and verification
  // skills below; PDF, slide and text documents keep their points.
  const isApp = isOfficeApp(facts);
  const anyDocument = office || pdf || pptx || docx || xlsx || facts.referencedDocument;
  // A plain summary favours the format's own skill at 160. When evidence is looked up, this value
  // drops to 90 and tovix-document-query stands above it with 140.
  const reading = facts.readSummary && !facts.evidenceLookup ? 160 : 90;
  return {
    "tovix-office-intent": when(office && !isApp, 120),
    "tovix-pdf-extraction-router": when(pdf, 100),
    "tovix-excel-data-analysis": when(xlsx && !isApp, facts.spreadsheetAnalysis ? 150 : 95),
    "tovix-ppt-design-qa": when(pptx, facts.pptQa ? 150 : 90),
    "tovix-document-verify": when(anyDocument && !isApp, facts.documentVerification ? 175 : 55),
    "tovix-template-fill": when(facts.templateFill, 170),
    "tovix-document-query": when(anyDocument, facts.evidenceLookup ? 140 : 50),
    "tovix-pdf-form": when(facts.pdfForm, 180),
    "tovix-doc-coauthoring": when(
      facts.documentDraft && !facts.documentVerification,
      probe.has("创建|生成|写一份|起草|撰写|create|write|draft") ? 170 : 95,
    ),
    "tovix-pdf": when(
      pdf,
      probe.has("创建|生成|加水印|合并|页码|拆分|加密|解密|create|write|watermark|merge|split")
        ? 160
        : reading,
    ),
    "tovix-xlsx": when(xlsx && !isApp, reading),
    "tovix-pptx": when(pptx, probe.has("创建|生成|制作|培训课件|create|write|deck") ? 170 : reading),
    "tovix-docx": when(docx, reading),
  };
}

function otherPoints(facts: QueryFacts): Record<string, number> {
  const { promptEnhance, creativeCreate, imageReview, intentEval, skillQuality, agentQuality, browserQa } =
    facts;
  // Where prompts are to be improved, the enhancer gets 150 against 100 for the director; for
  // plain creating it is 80 against 150. When agentQuality holds without the two narrower facts,
  // tovix-intent-eval gets 175 and the quality gate 145.
  return {
    "tovix-runtime-packs": when(facts.runtime, facts.mediaTranscode ? 170 : 160),
    "tovix-web-system-learning": when(facts.webLearning, 140),
    "tovix-browser-qa": when(facts.web && (!facts.sourceResearch || browserQa), browserQa ? 150 : 60),
    "tovix-creative-director": when(creativeCreate && !imageReview, promptEnhance ? 100 : 150),
    "tovix-prompt-enhancer": when(
      !imageReview && (promptEnhance || creativeCreate),
      promptEnhance ? 150 : 80,
    ),
    "tovix-image-qa": when(facts.image, imageReview ? 150 : 60),
    "tovix-stock-research": when(facts.stockResearch, 160),
    "tovix-research-synthesis": when(facts.sourceResearch, facts.stockResearch ? 90 : 150),
    "tovix-skill-quality-gate": skillQuality ? 160 : when(agentQuality, 145),
    "tovix-intent-eval": intentEval ? 160 : when(agentQuality && !skillQuality, 175),
    "tovix-engineering-rules": facts.engineeringRules ? 170 : when(agentQuality, 120),
    "tovix-mail-assistant": when(facts.mail, 160),
    "tovix-ui-quality": when(facts.uiQuality, 160),
    "tovix-code-repair": when(facts.codeRepair, 160),
    "tovix-app-builder": when(facts.appCreate, 170),
    "tovix-coding-core": facts.codingCore ? 160 : when(facts.appCreate || facts.codeRepair, 90),
  };
}

export interface SkillScore {
  readonly node: SkillCapabilityNode;
  readonly score: number;
  /** One of its hints matches, also where another speaks against it. */
  readonly isHinted: boolean;
}

export function scoreSkills(graph: readonly SkillCapabilityNode[], request: CapabilityRequest): SkillScore[] {
  const facts = queryFacts(request);
  const points = new Map(Object.entries({ ...officePoints(facts), ...otherPoints(facts) }));
  // Built once for all nodes; hints see the text and not the file names.
  const matches = hintMatcher(request.text ?? "");
  return graph.map((node) => {
    const { id, kind } = node;
    const hints = node.matchHints.filter(matches).length;
    const isHinted = hints > 0;
    // Returning here keeps the bonuses from lifting a skill that the text speaks against.
    if (node.avoidHints.some(matches) || (id === "tovix-prompt-enhancer" && facts.intentEval))
      return { node, score: 0, isHinted };
    // One hint adds 125, two add 140, and three or more add 155.
    const own = (points.get(id) ?? 0) + when(isHinted, Math.min(155, 110 + 15 * hints));
    // The PDF router gets no bonus for office work, so without a PDF or a hint it stays at 0.
    const routes =
      kind === "router" && facts.office && !isOfficeApp(facts) && id !== "tovix-pdf-extraction-router";
    // A format skill with no points of its own starts at -20; a kind bonus only brings it to 0,
    // which bestSkills drops.
    const score =
      own -
      when(own === 0 && FORMAT_SKILL_IDS.includes(id), UNASKED_FORMAT_PENALTY) +
      when(routes || (kind === "runtime" && facts.runtime), KIND_BONUS);
    return { node, score, isHinted };
  });
}

export const byId = (left: { id: string }, right: { id: string }) => (left.id < right.id ? -1 : 1);

/** Those that anything speaks for, the best first. */
export function bestSkills(
  scores: readonly SkillScore[],
  activeSkillIds: readonly string[],
  limit: number,
): SkillCapabilityNode[] {
  // The filter comes before the bonus, so being active cannot bring in a skill scored 0. A limit
  // below 1 still gives one skill, if there is one.
  return scores
    .filter(({ score }) => score > 0)
    .map(({ node, score }) => ({ node, score: score + when(activeSkillIds.includes(node.id), ACTIVE_BONUS) }))
    .sort((left, right) => right.score - left.score || byId(left.node, right.node))
    .slice(0, Math.max(1, limit))
    .map(({ node }) => node);
}
