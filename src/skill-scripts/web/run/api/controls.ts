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
  /** Where its field stands in the markup. */
  readonly at: number;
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

/** What a browser sends of a form that nobody has filled in, without its buttons. */
export function presetsIn(form: string): Preset[] {
  return [...form.matchAll(CONTROL)].flatMap((found) =>
    presetsOf(found).map((one) => ({ ...one, at: found.index })),
  );
}

function presetsOf([control, kind = "input", outer = "", content = "", own = ""]:
  | RegExpExecArray
  | RegExpMatchArray): Omit<Preset, "at">[] {
  const marks = outer || own;
  const tag = tagsIn(control, kind)[0] ?? new Map<string, string>();
  const name = tag.get("name") ?? "";
  const type = tag.get("type")?.toLowerCase() ?? "";
  const isBox = ["checkbox", "radio"].includes(type);
  if (
    !name ||
    NOT_SENT.includes(type) ||
    isMarked(marks, "disabled") ||
    (isBox && !isMarked(marks, "checked"))
  )
    return [];
  const isHidden = type === "hidden";
  if (kind.toLowerCase() === "select") {
    const isChoice = isMarked(marks, "multiple");
    const canBeEmpty = isChoice || optionsIn(content).some(({ value }) => value === "");
    return chosenOptions(marks, content).map(({ value, text }) => ({
      ...{ name, value, isHidden, isChoice, canBeEmpty },
      shown: withoutEntities(text.trim()),
    }));
  }
  const isArea = kind.toLowerCase() === "textarea";
  const value = isArea
    ? withoutEntities(content.replace(/^\r?\n/, ""))
    : (tag.get("value") ?? (isBox ? "on" : ""));
  return [{ name, value, shown: value, isHidden, isChoice: isBox, canBeEmpty: type !== "radio" }];
}

/** How a person reads a value of a field: of a list it is the text of its option. */
export function toldValuesIn(form: string): (name: string, value: string) => string {
  const texts = new Map<string, string>();
  for (const [control, kind, , content = ""] of form.matchAll(CONTROL)) {
    const name = kind ? tagsIn(control, kind)[0]?.get("name") : "";
    for (const { value, text } of name ? optionsIn(content) : []) texts.set(`${name} ${value}`, text);
  }
  return (name, value) => withoutEntities(texts.get(`${name} ${value}`) ?? "").trim() || value;
}

const escaped = (text: string) => text.replace(/&/g, "&amp;").replace(/</g, "&lt;").replace(/\s+/g, " ");

/** With what each visible field holds as text, under the name by which a tool takes it: "{qty: 800}". */
export const withFieldValues = (html: string) =>
  html.replace(CONTROL, (...found) => {
    const control = found.slice(0, 5) as unknown as RegExpMatchArray;
    const held = presetsOf(control).filter(({ isHidden, value }) => !isHidden && value !== "");
    const told = held.map(({ name, shown }) => ` {${escaped(name)}: ${escaped(shown)}} `).join("");
    return /^<input/i.test(control[0]) ? control[0] + told : told;
  });
