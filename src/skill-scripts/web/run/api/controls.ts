/* The fields of a page's forms, with what they hold before anybody fills them in. */
import { tagsIn, withoutEntities } from "../../../../shared/web-systems/index.ts";

/** One pair that a browser would send. */
export interface Preset {
  readonly name: string;
  readonly value: string;
  /** The value as a person reads it: the text of a chosen option. */
  readonly shown: string;
  readonly isHidden: boolean;
  /** Of a box or of a list that takes several: such a field is sent once for each choice. */
  readonly isChoice: boolean;
  /** Without it the system is told nothing of this field, as far as the page goes. */
  readonly canBeEmpty: boolean;
  /** Each has a value of its own, which is sent only when it is ticked. */
  readonly isBox: boolean;
  /** Where its field stands in the markup. */
  readonly at: number;
  /** Where the row of a table begins and ends in which it stands. Null outside of tables. */
  readonly row: readonly [begin: number, end: number] | null;
}

/** A field of a form. A browser sends no box or radio button that is off. */
export interface Control extends Preset {
  readonly isOff: boolean;
}

export const ATTRIBUTES = `((?:"[^"]*"|'[^']*'|[^<>"'])*)`;
const CONTROL = new RegExp(
  `<(select|textarea)\\b${ATTRIBUTES}>(.*?)</\\1\\s*>|<input\\b${ATTRIBUTES}>`,
  "gis",
);
const OPTION = new RegExp(`<option\\b${ATTRIBUTES}>([^<]*)`, "gi");
const NOT_SENT = ["submit", "button", "image", "reset", "file", "password"];

/** An attribute without a value, such as "checked". */
const isMarked = (attributes: string, name: string) =>
  new RegExp(`\\s${name}(?=[\\s=/]|$)`, "i").test(attributes.replace(/"[^"]*"|'[^']*'/g, '""'));

function optionsIn(content: string) {
  return [...content.matchAll(OPTION)].map(([tag, marks = "", text = ""]) => ({
    isChosen: isMarked(marks, "selected"),
    text,
    value:
      tagsIn(`${tag.replace(/>[^>]*$/, "")}>`, "option")[0]?.get("value") ?? withoutEntities(text.trim()),
  }));
}

function chosenOptions(attributes: string, content: string) {
  const options = optionsIn(content);
  const chosen = options.filter(({ isChosen }) => isChosen);
  return chosen.length > 0 || isMarked(attributes, "multiple") ? chosen : options.slice(0, 1);
}

const SELECT = new RegExp(`<(select|datalist)\\b${ATTRIBUTES}>(.*?)</\\1\\s*>`, "gis");

/** Of a choice only what is chosen. */
export const withoutOtherChoices = (html: string) =>
  html.replace(SELECT, (_, kind: string, attributes: string, content: string) =>
    kind.toLowerCase() === "select"
      ? chosenOptions(attributes, content)
          .map(({ text }) => text)
          .join(" ")
      : "",
  );

const ROW_EDGE = /<\/?tr\b|<\/table\b/gi;

export function controlsIn(form: string): Control[] {
  const edges = [...form.matchAll(ROW_EDGE)];
  let passed = 0;
  let begin = -1;
  return [...form.matchAll(CONTROL)].flatMap((found) => {
    for (let edge = edges[passed]; edge && edge.index < found.index; edge = edges[++passed])
      if (/^<tr/i.test(edge[0])) begin = edge.index;
    const row = begin < 0 ? null : ([begin, edges[passed]?.index ?? form.length] as const);
    return controlsOf(found).map((one) => ({ ...one, at: found.index, row }));
  });
}

/** What a browser sends of a form that nobody has filled in, without its buttons. */
export const presetsIn = (form: string): Preset[] => controlsIn(form).filter(({ isOff }) => !isOff);

function controlsOf([control, kind = "input", outer = "", content = "", own = ""]:
  | RegExpExecArray
  | RegExpMatchArray): Omit<Control, "at" | "row">[] {
  const marks = outer || own;
  const tag = tagsIn(control, kind)[0] ?? new Map<string, string>();
  const name = tag.get("name") ?? "";
  const type = tag.get("type")?.toLowerCase() ?? "";
  const isBox = type === "checkbox";
  const isTicking = isBox || type === "radio";
  if (!name || NOT_SENT.includes(type) || isMarked(marks, "disabled")) return [];
  const isHidden = type === "hidden";
  if (kind.toLowerCase() === "select") {
    const isChoice = isMarked(marks, "multiple");
    const canBeEmpty = isChoice || optionsIn(content).some(({ value }) => value === "");
    return chosenOptions(marks, content).map(({ value, text }) => ({
      ...{ name, value, isHidden, isChoice, canBeEmpty, isBox, isOff: false },
      shown: withoutEntities(text.trim()),
    }));
  }
  const isArea = kind.toLowerCase() === "textarea";
  const value = isArea
    ? withoutEntities(content.replace(/^\r?\n/, ""))
    : (tag.get("value") ?? (isTicking ? "on" : ""));
  const isOff = isTicking && !isMarked(marks, "checked");
  const canBeEmpty = type !== "radio";
  return [{ name, value, shown: value, isHidden, isChoice: isTicking, canBeEmpty, isBox, isOff }];
}

const LABEL = new RegExp(`<label\\b${ATTRIBUTES}>(.*?)</label\\s*>`, "gis");

/** What a box or a radio button is called: by its label, else by the text behind it. */
function captionsIn(form: string) {
  const labels = [...form.matchAll(LABEL)].map(({ 0: label, 2: words = "", index }) => ({
    words: words.replace(/<[^<>]*>/g, " ").trim(),
    id: tagsIn(label, "label")[0]?.get("for"),
    holds: (at: number) => index < at && at < index + label.length,
  }));
  return (tag: ReadonlyMap<string, string>, at: number, end: number) =>
    labels.find(({ id, holds }) => (id ? id === tag.get("id") : holds(at)))?.words ||
    (/^[^<]*/.exec(form.slice(end))?.[0] ?? "");
}

/** The values that each field offers, with what a person reads for them: of a list the text of its option. */
export function choicesIn(form: string): ReadonlyMap<string, ReadonlyMap<string, string>> {
  const choices = new Map<string, Map<string, string>>();
  const captionOf = captionsIn(form);
  for (const { 0: control, 1: kind = "input", 3: content = "", index } of form.matchAll(CONTROL)) {
    const [tag] = tagsIn(control, kind);
    const name = tag?.get("name");
    if (!tag || !name) continue;
    const own = choices.get(name) ?? new Map<string, string>();
    const add = (value: string, text: string) =>
      own.set(value, withoutEntities(text).replace(/\s+/g, " ").trim());
    for (const { value, text } of optionsIn(content)) add(value, text);
    if (/^(?:checkbox|radio)$/i.test(tag.get("type") ?? ""))
      add(tag.get("value") ?? "on", captionOf(tag, index, index + control.length));
    if (own.size > 0) choices.set(name, own);
  }
  return choices;
}

export function toldValuesIn(form: string): (name: string, value: string) => string {
  const choices = choicesIn(form);
  return (name, value) => choices.get(name)?.get(value) || value;
}

const escaped = (text: string) => text.replace(/&/g, "&amp;").replace(/</g, "&lt;").replace(/\s+/g, " ");

/** With what each visible field holds as text, under the name by which a tool takes it: "{qty: 800}". */
export const withFieldValues = (html: string) =>
  html.replace(CONTROL, (...found) => {
    const control = found.slice(0, 5) as unknown as RegExpMatchArray;
    const held = controlsOf(control).filter(
      ({ isHidden, isOff, value }) => !isHidden && !isOff && value !== "",
    );
    const told = held.map(({ name, shown }) => ` {${escaped(name)}: ${escaped(shown)}} `).join("");
    return /^<input/i.test(control[0]) ? control[0] + told : told;
  });
