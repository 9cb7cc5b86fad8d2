import { escapeRegExp, writtenNumber } from "../../../shared/values/index.ts";

/* Mail merge chooses between two texts by a value: { IF { MERGEFIELD Sex } = "F" "Dear Ms" "Dear Mr" }. */

/** Each text may name places. */
export interface Choice {
  readonly left: string;
  readonly operator: string;
  readonly right: string;
  readonly yes: string;
  readonly no: string;
}

/** By the names of the places where they stand, each after those that it contains. */
export type Choices = Map<string, Choice>;

const PLACES = /\{\{([^{}]+)\}\}/g;
const ARGUMENT = String.raw`(?:"([^"]*)"|“([^”]*)”|((?:\{\{[^{}]*\}\}|[^\s"“<>=])+))`;
const IF = new RegExp(
  String.raw`^\s*IF\s+${ARGUMENT}\s*(<=|>=|<>|=|<|>)\s*${ARGUMENT}(?:\s*${ARGUMENT})?(?:\s*${ARGUMENT})?`,
  "i",
);

export function readChoice(instruction: string): Choice | null {
  const found = IF.exec(instruction);
  if (!found) return null;
  const textAt = (group: number) => found.slice(group, group + 3).find((text) => text !== undefined) ?? "";
  return { left: textAt(1), operator: found[4] ?? "", right: textAt(5), yes: textAt(8), no: textAt(11) };
}

/** The places whose values decide a choice or stand in its texts. */
export function placesOf(name: string, choices: Choices): string[] {
  const choice = choices.get(name);
  if (!choice) return [name];
  const texts = [choice.left, choice.right, choice.yes, choice.no].join(" ");
  return [...texts.matchAll(PLACES)].flatMap(([, inner = ""]) => placesOf(inner, choices));
}

/** For whoever gives the values, since only some of them decide anything. */
export const describeChoice = ({ left, operator, right, yes, no }: Choice): string =>
  `${left} ${operator} "${right}" ? "${yes}" : "${no}"`;

/** The text that a choice comes to. `textFor` throws for a place without a value. */
export function decide(choice: Choice, textFor: (name: string) => string): string {
  const filled = (text: string) => text.replace(PLACES, (_, name: string) => textFor(name));
  return filled(holds(filled(choice.left), choice.operator, filled(choice.right)) ? choice.yes : choice.no);
}

function holds(left: string, operator: string, right: string): boolean {
  const [one, other] = [writtenNumber(left), writtenNumber(right)];
  const areNumbers = one !== null && other !== null;
  const order = areNumbers ? one - other : left < right ? -1 : Number(left > right);
  const isEqual = order === 0 || (!areNumbers && isLike(left, right));
  if (operator === "=" || operator === "<>") return isEqual === (operator === "=");
  return isEqual ? operator.endsWith("=") : order < 0 === operator.startsWith("<");
}

/** In the right text, "?" stands for any character and "*" for any text. */
function isLike(left: string, right: string): boolean {
  if (!/[?*]/.test(right)) return false;
  const pattern = escapeRegExp(right).replaceAll("\\*", ".*").replaceAll("\\?", ".");
  return new RegExp(`^${pattern}$`, "s").test(left);
}
