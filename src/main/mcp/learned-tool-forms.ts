/* The tools of a learned web system as the model sees them. Its server runs them, and the broker describes them. */
import type { ToolAnnotations } from "@modelcontextprotocol/sdk/types.js";
import { z } from "zod";
import { type Capability, LINE_BOXES, LINES, type ToolParam } from "../../shared/web-systems/index.ts";
import type { LearnedSystem } from "../config/index.ts";
import { learnedToolsOf } from "../tools/index.ts";

/**
 * Further intents are dropped without a word, so that a tool with many of them keeps a short
 * description.
 */
const MAX_INTENTS = 5;
const MAX_NAMED_CHOICES = 40;
/** Of such a call the engine tells the model no more than that it ended. */
const UNSURE_WRITE =
  "A call that was aborted or interrupted may have arrived: look before you send it again.";

const ONE_FOR_EACH_LINE =
  "(a JSON array with one value for each line of the form, in the order of the page; null leaves a line as it is, and " +
  "a longer array adds lines)";

const JSON_KINDS: Readonly<Record<string, string>> = {
  [LINES]: ONE_FOR_EACH_LINE,
  [LINE_BOXES]:
    "(a JSON array with true or false for each line of the form, in the order of the page; null leaves a line as it is)",
};

function typeOfParam({ type, choices }: ToolParam): z.ZodType {
  if (type === "number") return z.number();
  if (type === "boolean") return z.boolean();
  // An enum without choices would accept no value at all, so it becomes plain text, like each type
  // that isn't named above.
  return type === "enum" && choices.length > 0 ? z.enum(choices) : z.string();
}

function schemaForParam(param: ToolParam): z.ZodType {
  const { label, type, json, examples, required, choices, choiceNames } = param;
  const isChosen = type !== "boolean";
  // The cut comes before the filter: if 60 choices have names only from the 41st on, none is
  // explained here, though an enum still accepts all 60.
  const named = choices.slice(0, MAX_NAMED_CHOICES).filter((choice) => isChosen && choiceNames[choice]);
  // Parts that don't apply are false or empty and fall out at the filter. A JSON kind without an
  // entry in JSON_KINDS is named as it stands, in "(a JSON …)".
  const description = [
    label,
    json && (JSON_KINDS[json] ?? `(a JSON ${json})`),
    named.length > 0 && `(${named.map((choice) => `${choice} = ${choiceNames[choice]}`).join("; ")})`,
    examples.length > 0 && `(for example ${examples.join(", ")})`,
  ]
    .filter(Boolean)
    .join(" ");
  const schema = required ? typeOfParam(param) : typeOfParam(param).optional();
  return description ? schema.describe(description) : schema;
}

/**
 * The result is a bare record of fields by parameter id, not a z.object. Of two parameters with
 * one id, the later would win.
 */
const buildToolInputSchema = ({ params }: Capability) =>
  Object.fromEntries(params.map((param) => [param.id, schemaForParam(param)]));

/**
 * Everything but "read" gets the risk and the warning about interrupted calls; a read can be
 * repeated, so its text ends after the examples.
 */
function buildDescription(systemName: string, { title, intents, risk }: Capability): string {
  return [
    `${title} — operate ${systemName}.`,
    intents.length > 0 && `Examples: ${intents.slice(0, MAX_INTENTS).join(" / ")}.`,
    risk !== "read" && `(risk: ${risk}; user confirmation enforced)`,
    risk !== "read" && UNSURE_WRITE,
  ]
    .filter(Boolean)
    .join(" ");
}

function annotationsForRisk(risk: string): ToolAnnotations {
  if (risk === "read") return { readOnlyHint: true, openWorldHint: true };
  // Spreading false adds nothing, so a risk outside this list gets openWorldHint alone, without a
  // claim to be read-only.
  return { ...(["submit", "destructive"].includes(risk) && { destructiveHint: true }), openWorldHint: true };
}

/** Its files lack what the form of a record needs, and only its pages have it. */
const LEARNED_EARLIER =
  "This system was learned by an earlier version, without the forms that change or delete a record. When the user " +
  "wants that and no tool here does it, tell them that the system has to be learned again, and offer to do so.";

/**
 * The note about earlier learning stands at the first tool only, so that the model reads it once
 * for the whole system. A system without tools shows no note.
 */
export const buildSystemTools = (system: LearnedSystem) =>
  learnedToolsOf(system).map((tool, at) => ({
    ...tool,
    description: [
      buildDescription(system.systemName, tool.capability),
      ...(at === 0 && !system.learnsRecordForms ? [LEARNED_EARLIER] : []),
    ].join(" "),
    inputSchema: buildToolInputSchema(tool.capability),
    annotations: annotationsForRisk(tool.capability.risk),
  }));
