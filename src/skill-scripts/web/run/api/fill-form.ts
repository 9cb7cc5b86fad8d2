/* A form as a browser would send it once some of its fields are filled in. */
import { parseJson, textOf } from "../../../../shared/values/index.ts";
import { type FormChange, PRESSED_BUTTON, RECORD_NAME } from "../../../../shared/web-systems/index.ts";
import { textForm } from "../plan/bindings.ts";
import { notOffered, ticksOf } from "./boxes.ts";
import { type Control, choicesIn, controlsIn, toldValuesIn } from "./controls.ts";
import {
  addedLines,
  assertNamesEachLine,
  boxesOfLines,
  type Column,
  longestColumn,
  wordsOfLine,
} from "./form-lines.ts";
import {
  buttonsIn,
  type FormFields,
  FormRefusal,
  formOfRecord,
  formSentTo,
  type Page,
  pressedValue,
  shownNamesIn,
} from "./html.ts";

export type Pair = [name: string, value: string];

type Given = Readonly<Record<string, unknown>>;

/** A record may lack a field that others have: the system would pass over such a value in silence. */
function assertTakes(form: string, given: readonly string[]): void {
  const shown = shownNamesIn(form);
  const missing = given.filter((name) => !shown.includes(name));
  if (missing.length === 0) return;
  throw new FormRefusal(
    `The page of this record has no form with ${missing.join(", ")}, so nothing was sent`,
  );
}

/** One field as it is sent, and as the page had it. */
interface Filled {
  readonly name: string;
  readonly was?: Control;
  readonly values: readonly string[];
}

function fillIn(
  form: string,
  controls: readonly Control[],
  given: Given,
  { method, record, ticked }: FormFields,
  captions: readonly string[],
): Filled[] {
  const shown = shownNamesIn(form);
  const buttons = buttonsIn(form).map(({ name }) => name);
  const choices = choicesIn(form);
  const replaced = new Map<Control, readonly unknown[]>();
  const lists: Column[] = [];
  const others: Filled[] = [];
  // The box of a line or of a record may send that one's own id.
  const isOfOne = !record && longestColumn(controls).length === 0;
  for (const [name, asked] of Object.entries(given)) {
    if (asked === undefined) continue;
    // Some systems put a hidden value before a box, which says that it may be unticked.
    const own = controls.filter((one) => one.name === name && !(one.isHidden && shown.includes(name)));
    const boxes = own.filter(({ isBox }) => isBox);
    const isAdded = isOfOne && asked === true && boxes.length === 0;
    const value = isAdded ? (ticked?.get(name) ?? asked) : asked;
    if (method !== "get" && (boxes.length > 0 || typeof value === "boolean")) {
      for (const [box, isTicked] of ticksOf(form, controls, name, boxes, value))
        replaced.set(box, isTicked ? [box.value] : []);
      continue;
    }
    const stands = own.filter(({ isHidden, isChoice }) => !isHidden && !isChoice);
    // A record that had one line while learning may have several.
    const listed = stands.length > 1 && typeof value === "string" ? (parseJson(value) ?? value) : value;
    const values = listed === null ? [] : [listed].flat();
    const offered = choices.get(name);
    const unknown = values.find((one) => one !== null && !offered?.has(textForm(one)));
    // Those of another record may be others. An empty list is filled by the page's scripts.
    if (record && offered && offered.size > 1 && unknown !== undefined)
      throw notOffered(form, name, textForm(unknown));
    // A search has no lines: its page shows the field twice, for wide and for narrow windows.
    if (method !== "get" && stands.length > 0 && (stands.length > 1 || values.length > 1)) {
      const column = { name, own: stands, values };
      assertNamesEachLine(form, controls, column);
      lists.push(column);
      for (const [line, one] of stands.entries())
        if ((values[line] ?? null) !== null) replaced.set(one, [values[line]]);
      continue;
    }
    for (const [at, one] of own.entries()) replaced.set(one, at === 0 ? values : []);
    if (own.length > 0) continue;
    const isPressed = method !== "get" && buttons.includes(name);
    const sent = isPressed ? [pressedValue(form, name, `${values}`, captions)] : values;
    others.push({ name, values: sent.map(textForm) });
  }
  const added = addedLines(
    form,
    controls.filter(({ isBox }) => !isBox),
    lists,
  );
  const filled = controls.flatMap((was): Filled[] => [
    { name: was.name, was, values: (replaced.get(was) ?? (was.isOff ? [] : [was.value])).map(textForm) },
    ...(added && added.after === was
      ? added.pairs.map(([name, value]): Filled => ({ name, values: [value] }))
      : []),
  ]);
  return [...filled, ...others];
}

export type FormAndValues = readonly [
  page: Page,
  actionUrl: string,
  fields: FormFields,
  values: Given,
  shownElsewhere?: string,
];

function fillPage(...[page, actionUrl, fields, values, shownElsewhere = ""]: FormAndValues) {
  const given: Record<string, unknown> = { ...values };
  const { names, hidden, method, record } = fields;
  const form = record
    ? formOfRecord(page, actionUrl, fields, record, values, shownElsewhere)
    : formSentTo(page.html, page.url, actionUrl, { fields: names, method });
  const pressed = textOf(given[PRESSED_BUTTON]);
  const captions = pressed ? [pressed] : (record?.buttons ?? []);
  delete given[PRESSED_BUTTON];
  delete given[RECORD_NAME];
  for (const name of record?.chosenBy ?? []) delete given[name];
  if (record && form) assertTakes(form, Object.keys(given));
  const controls = controlsIn(form ?? page.html).filter(
    ({ name, isHidden }) => form || (isHidden && hidden.includes(name)),
  );
  return {
    form: form ?? "",
    controls,
    pressed,
    filled: fillIn(form ?? "", controls, given, fields, captions),
  };
}

/**
 * The form with these values, in the order of the page: a box that is ticked from the start would else arrive as
 * unticked, and what nobody has changed as deleted. A field of null is not sent, but for the hidden one that stands for an
 * unticked box. Without the form only hidden fields are taken, since a page has those of other forms too.
 */
export const filledForm = (...given: FormAndValues): Pair[] =>
  fillPage(...given).filled.flatMap(({ name, values }) => values.map((value): Pair => [name, value]));

const TICKED = "✓";

/** What the user reads before they agree. Of a name that stands in several lines each one is told, and what is in it. */
export function changesOfForm(...given: FormAndValues): FormChange[] {
  const { form, controls, pressed, filled } = fillPage(...given);
  const textOf = toldValuesIn(form);
  const shown = shownNamesIn(form);
  const buttons = buttonsIn(form).map(({ name }) => name);
  const hidden = filled.flatMap(({ name, was }) => (was?.isHidden && !shown.includes(name) ? name : []));
  const seen = filled.filter(({ name, was, values }) =>
    was ? !was.isHidden : values.length > 0 && !hidden.includes(name) && !buttons.includes(name),
  );
  const ofName = (name: string) => seen.filter((one) => one.name === name);
  // "Please choose" is no value.
  const told = (name: string, value: string) => value && textOf(name, value);
  const heldBy = ({ name, was }: Filled) => (was && !was.isOff ? told(name, was.value) : "");
  const isOf = ({ name, values }: Filled) => values.map((value) => told(name, value)).join(", ");
  const changes = [...new Set(seen.map(({ name }) => name))].flatMap((name) => {
    const fields = ofName(name);
    if (fields.every(({ was, values }) => was && `${values}` === (was.isOff ? "" : was.value))) return [];
    // The first field of a line says what the line is about.
    const lineOf = (at: number, count: number) => {
      const first = seen.find((one) => !one.was?.isChoice && ofName(one.name).length === count);
      const field = first && first.name !== name ? ofName(first.name)[at] : undefined;
      return field ? [isOf(field), field.was && wordsOfLine(form, field.was)].filter(Boolean).join(" ") : "";
    };
    const boxes = controls.filter((one) => one.isBox && one.name === name);
    const byLine = boxesOfLines(controls, boxes);
    if (byLine || boxes.length === 1) {
      const mark = (isTicked: boolean) => (isTicked ? TICKED : "");
      const values = (byLine ?? boxes).flatMap((box, at) => {
        const field = fields.find(({ was }) => was === box);
        if (!box || !field || box.isOff === (field.values.length === 0)) return [];
        const line = byLine ? lineOf(at, byLine.length) : "";
        return { ...(line && { line }), was: mark(!box.isOff), is: mark(box.isOff) };
      });
      return [{ name, values }];
    }
    const isGroup = fields.some(({ was }) => was?.isChoice);
    const joined = (toldOf: (one: Filled) => string) => fields.map(toldOf).filter(Boolean).join(", ");
    if (isGroup) return [{ name, values: [{ was: joined(heldBy), is: joined(isOf) }] }];
    const values = fields.flatMap((one, at) => {
      const line = fields.length > 1 ? lineOf(at, fields.length) : "";
      const change = { ...(line && { line }), was: heldBy(one), is: isOf(one) };
      // Many forms end with empty lines.
      return fields.length > 1 && !line && !change.was && !change.is ? [] : change;
    });
    return [{ name, values }];
  });
  // Of several buttons the user has to know which is pressed.
  return pressed ? [...changes, { name: pressed, values: [{ was: "", is: TICKED }] }] : changes;
}
