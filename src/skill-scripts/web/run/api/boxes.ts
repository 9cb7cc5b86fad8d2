/*
 * Which boxes of a form a call ticks. What a ticked box sends is known only from the page that is being filled in: a box
 * that removes a line of an order has that line's own id as its value.
 */
import { parseJson } from "../../../../shared/values/index.ts";
import { type Control, choicesIn } from "./controls.ts";
import { boxesOfLines, countOfFilled, longestColumn, toldLines } from "./form-lines.ts";
import { FormRefusal } from "./html.ts";

type Ticks = ReadonlyMap<Control, boolean>;

export function notOffered(form: string, name: string, value: string): FormRefusal {
  const offered = [...(choicesIn(form).get(name) ?? [])].map(([one, text]) =>
    text ? `${one} (${text})` : one,
  );
  return new FormRefusal(
    `The page does not offer "${value}" for ${name}, so nothing was sent. It offers ${offered.join(", ")}`,
  );
}

function refusalOfLines(
  form: string,
  controls: readonly Control[],
  name: string,
  boxes: readonly Control[],
  given: unknown,
): FormRefusal {
  const own = longestColumn(controls);
  const byLine = boxesOfLines(controls, boxes) ?? boxes;
  const state = (box?: Control) => (box ? (box.isOff ? "false" : "true") : "no such box");
  const lines = own.length > 0 ? toldLines(form, controls, own).split("\n") : ["1."];
  const told = lines.map((line, at) => `${line} | ${name}: ${state(byLine[at])}`);
  // A tool that was learned from a single line takes no list.
  const way =
    typeof given === "boolean"
      ? "Only on the page in the browser can one of them be chosen"
      : `Give ${name} as a JSON list with true or false for each line in this order, and null for a line that stays`;
  return new FormRefusal(
    `The form has ${name} in its lines, so nothing was sent. The lines are:\n${told.join("\n")}\n${way}`,
  );
}

function ticksOfLines(
  byLine: readonly (Control | undefined)[],
  given: readonly unknown[],
  refuse: () => FormRefusal,
): Ticks {
  const ticks = new Map<Control, boolean>();
  for (const [line, one] of given.entries()) {
    const box = byLine[line];
    const isTicked = box && one === box.value ? true : one;
    if (isTicked === null || (isTicked === false && !box)) continue;
    if (!box || typeof isTicked !== "boolean") throw refuse();
    ticks.set(box, isTicked);
  }
  return ticks;
}

/** The given ones are ticked, and no others. */
function ticksOfGroup(form: string, boxes: readonly Control[], given: readonly unknown[]): Ticks {
  const values = given.map(String);
  const unknown = values.find((value) => boxes.every((box) => box.value !== value));
  if (unknown !== undefined) throw notOffered(form, boxes[0]?.name ?? "", unknown);
  return new Map(boxes.map((box) => [box, values.includes(box.value)]));
}

/** `boxes` are those of one name. */
export function ticksOf(
  form: string,
  controls: readonly Control[],
  name: string,
  boxes: readonly Control[],
  value: unknown,
): Ticks {
  const given = typeof value === "string" ? (parseJson(value) ?? value) : value;
  const [box, another] = boxes;
  const isOff = given === null || given === false;
  if (isOff && boxes.every((one) => one.isOff)) return new Map();
  if (!box)
    throw new FormRefusal(
      `The page does not show the box ${name}, and only it says what the box sends, so nothing was sent. Use the page in the browser`,
    );
  const refuse = () => refusalOfLines(form, controls, name, boxes, value);
  const isList = Array.isArray(given) && given.every((one) => one === null || typeof one === "boolean");
  const byLine = boxesOfLines(controls, boxes) ?? (another || !isList ? null : [box]);
  const lineCount = countOfFilled(form, controls, longestColumn(controls));
  if (byLine && Array.isArray(given) && given.length >= lineCount) return ticksOfLines(byLine, given, refuse);
  // The only box may stand in another line than the one that is meant.
  if (byLine && (another || lineCount > 1)) throw refuse();
  if (!another && typeof given === "boolean") return new Map([[box, given]]);
  return ticksOfGroup(form, boxes, given === null ? [] : [given].flat());
}
