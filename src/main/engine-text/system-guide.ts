import { firstUnits } from "../../shared/values/index.ts";
import { intentOverlapScore, intentTokens } from "./intent-relevance.ts";

/** The sections that a weak model needs most: how to use tools, large inputs and long-running processes. */
const GUARDRAIL_SECTION_TITLE =
  /^(?:(?:Large Input|Process Job|Tool) Protocol(?!\w)|Execution Protocol \(lite support\)$|通用执行纪律|Universal Operating Discipline|انضباط التنفيذ)/i;

/** Holds the token without which no job tool works. It is of use only whole, so it comes first among the others. */
const JOB_SCOPE_TITLE = "Process Job Scope";

export const TRUNCATION_NOTICE =
  "[System guide truncated by Tovix for this model's input limit. Use available tools and ask for narrower scope if a capability guide is missing.]";

const NOTICE = `\n\n${TRUNCATION_NOTICE}`;
const CUT_MARK = "\n[…]";
const GUARDRAIL_PREVIEW_CHARS = 180;
const OMITTED_TITLES_CHARS = 150;
const RANKED_LINES = 12;

interface Section {
  readonly title: string;
  readonly lines: readonly string[];
  readonly body: string;
}

/**
 * Fits a guide into a model's limit for system texts. The head and the guardrail sections stay first, then comes
 * what matters most for this request; a line names the sections that were left out.
 */
export function truncateSystemGuidance(
  guidance: string,
  maxChars: unknown,
  options: { readonly intentText?: string } = {},
): string {
  const guide = guidance.trim();
  const limit = Number(maxChars);
  if (!guide || !Number.isFinite(limit) || limit <= 0 || guide.length <= limit) return guide;
  const { head, sections } = splitGuide(guide);
  const guardrails = sections.filter((section) => GUARDRAIL_SECTION_TITLE.test(section.title));
  const ordinary = sections.filter((section) => !guardrails.includes(section));
  const byIntent = rankByIntent(ordinary, options.intentText ?? "");
  const ranked = [...new Set([...ordinary.filter(({ title }) => title === JOB_SCOPE_TITLE), ...byIntent])];
  const protectedBodies = sections.length > 0 ? fitGuardrails(head, guardrails, ranked, limit) : null;
  if (!protectedBodies) return cutAfterHead(guide, limit);
  return addWhatFits(head, protectedBodies, ranked, limit);
}

function splitGuide(guide: string): { head: string; sections: Section[] } {
  const blocks: string[][] = [[]];
  for (const line of guide.split("\n")) {
    if (line.startsWith("## ")) blocks.push([]);
    blocks.at(-1)?.push(line);
  }
  const [head = [], ...rest] = blocks;
  const sections = rest.map((lines) => ({
    title: (lines[0] ?? "").slice(3).trim(),
    lines,
    body: lines.join("\n").trim(),
  }));
  return { head: head.join("\n").trim(), sections };
}

function rankByIntent(sections: readonly Section[], intentText: string): readonly Section[] {
  if (!intentText.trim() || sections.length < 2) return sections;
  const intent = intentTokens(intentText);
  const scored = sections.map((section) => {
    const opening = section.lines.slice(0, RANKED_LINES).join("\n");
    return { section, score: intentOverlapScore(intent, `${section.title}\n${opening}`) };
  });
  return scored.sort((a, b) => b.score - a.score).map(({ section }) => section);
}

function render(head: string, bodies: readonly string[], omitted: readonly Section[]): string {
  const kept = [head, ...bodies].filter(Boolean).join("\n\n");
  if (omitted.length === 0) return kept + NOTICE;
  const titles = omitted.map((section) => section.title || "(untitled)").join("; ");
  const named = firstUnits(titles, OMITTED_TITLES_CHARS);
  return `${kept}\n\n[Omitted for this model's input limit: ${named}. Ask the user to narrow scope if one is needed.]${NOTICE}`;
}

/** Shortens the guardrail with the most to spare until all of them fit; null when even their least is too long. */
function fitGuardrails(
  head: string,
  guardrails: readonly Section[],
  omitted: readonly Section[],
  limit: number,
): string[] | null {
  const bodies = guardrails.map((section) => section.body);
  const leastLengths = bodies.map((body) => leastOfGuardrail(body).length);
  for (;;) {
    const excess = render(head, bodies, omitted).length - limit;
    if (excess <= 0) return bodies;
    const spare = bodies.map((body, index) => body.length - (leastLengths[index] ?? 0));
    const most = Math.max(0, ...spare);
    if (most === 0) return null;
    const index = spare.indexOf(most);
    const body = bodies[index] ?? "";
    const target = body.length - Math.min(excess, most);
    bodies[index] = firstUnits(body, target - CUT_MARK.length).trimEnd() + CUT_MARK;
  }
}

/** A guardrail's heading and the start of what it says. */
function leastOfGuardrail(body: string): string {
  const [heading = "", ...lines] = body.split("\n");
  const rest = lines.join("\n").trim();
  if (!rest) return heading.trim();
  const preview = firstUnits(rest, GUARDRAIL_PREVIEW_CHARS).trimEnd();
  return `${heading.trim()}\n\n${preview}${preview.length < rest.length ? CUT_MARK : ""}`;
}

function addWhatFits(
  head: string,
  protectedBodies: readonly string[],
  ranked: readonly Section[],
  limit: number,
): string {
  let bodies = protectedBodies;
  let omitted = ranked;
  let fitted = render(head, bodies, omitted);
  for (const section of ranked) {
    const withSection = [...bodies, section.body];
    const without = omitted.filter((other) => other !== section);
    const candidate = render(head, withSection, without);
    if (candidate.length > limit) continue;
    bodies = withSection;
    omitted = without;
    fitted = candidate;
  }
  return fitted;
}

function cutAfterHead(guide: string, limit: number): string {
  const room = Math.floor(limit);
  if (room <= NOTICE.length) return NOTICE.slice(0, room);
  return firstUnits(guide, room - NOTICE.length).trimEnd() + NOTICE;
}
