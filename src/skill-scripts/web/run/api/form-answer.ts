/* Whether what answers a form shows that the form was taken. */
import { formsIn } from "../../../../shared/web-systems/index.ts";
import { controlsIn, presetsIn, toldValuesIn } from "./controls.ts";
import { readableText } from "./html.ts";

const OPEN =
  "This answer does not show the saved record, so only its words tell whether the system has taken the form: read them. " +
  "Look in the system before you send it again, since the record may be there even where the answer says to try again.";
const STILL_FILLED =
  "The form came back still filled in, which speaks against success unless the words say that it was saved.";

/** A badge "3 overdue" says nothing new with another number. */
const withoutNumbers = (line: string) => line.replace(/\d+/g, "");

/** A short number stands on any page. */
const isTelling = (value: string) => value.length >= (/^\d+$/.test(value) ? 4 : 2);

interface FormAnswer {
  readonly html: string;
  /** What the model gets of it. */
  readonly said: string;
  /** What was sent. */
  readonly body: string;
  /** The page of the form as it was. */
  readonly before?: string | undefined;
}

/**
 * What the caller has to know of an answer that does not show the saved record, else undefined. No mark of the page
 * decides: "saved" may stand in plain text above the form, a refusal may name what was sent, and "busy, try again later"
 * may come after the record was saved. A record shows its values each by itself, in a cell or a line.
 */
export function doubtAboutForm({ html, said, body, before = "" }: FormAnswer): string | undefined {
  const earlier = readableText(before).split("\n").map(withoutNumbers);
  const fresh = (readableText(html) || said)
    .split("\n")
    .filter((line) => line && !earlier.includes(withoutNumbers(line)));
  const told = toldValuesIn(before);
  const hidden = controlsIn(before).flatMap(({ name, isHidden }) => (isHidden ? name : []));
  const pairs = [...new URLSearchParams(body)].filter(
    ([name, value]) => !hidden.includes(name) && isTelling(told(name, value)),
  );
  const sent = new Map(pairs.map(([name, value]) => [value, told(name, value)]));
  // What was there before says nothing: a refusal often stands above the record as it was.
  const kept = new Set(presetsIn(before).map(({ name, value }) => `${name}=${value}`));
  const changed = pairs.filter((pair) => !kept.has(pair.join("=")));
  const isMost = (count: number) => count > 1 && count >= sent.size / 2;
  const cells = new Set(fresh.flatMap((line) => line.replace(/ \[[^[\]]*\]$/, "").split(/\s*\|\s*/)));
  const isStillFilled = formsIn(html).some((form) => {
    const held = presetsIn(form).map(({ value }) => value);
    return sent.size > 0 && [...sent.keys()].filter((value) => held.includes(value)).length >= sent.size / 2;
  });
  const shown = changed.filter(([name, value]) => cells.has(told(name, value)));
  const isChanged = shown.length > 0 && shown.length >= changed.length / 2;
  const isShown = isChanged && isMost([...sent.values()].filter((value) => cells.has(value)).length);
  if (isShown && !isStillFilled) return undefined;
  return [OPEN, ...(isStillFilled ? [STILL_FILLED] : []), "The answer says:", ...fresh].join("\n");
}
