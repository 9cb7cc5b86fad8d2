import { formsIn, joinUrl, tagsIn, withoutEntities } from "../../../../shared/web-systems/index.ts";

const UNSEEN = /<!--.*?-->|<(head|script|style|svg|template|select)\b.*?<\/\1>/gis;
const BLOCK_TAGS = /<\/?(?:p|div|br|li|tr|h\d|dt|dd|section|article|nav|main|form|table|pre)\b[^<>]*>/gi;
const noticesNamed = (words: string) =>
  new RegExp(`<(div|ul|p|span)\\b[^<>]*\\b(?:id|class)=["'][^"']*(?:${words})[^<>]*>.*?</\\1>`, "gis");
const COMPLAINTS = noticesNamed("error|invalid|danger");
/** Not a mere green badge. */
const SUCCESSES = noticesNamed(
  "(?:alert|flash|message|toast|notif)[^\"']*success|success[^\"']*(?:alert|flash|message)|flash notice",
);

const CONTROL_TAGS = ["input", "select", "textarea"];

/** Of the fields and buttons that a person sees. */
const shownNamesIn = (form: string) =>
  [...CONTROL_TAGS, "button"]
    .flatMap((kind) => tagsIn(form, kind))
    .filter((tag) => tag.get("type")?.toLowerCase() !== "hidden")
    .map((tag) => tag.get("name") ?? "");

/** The markup of the form that is sent to `actionUrl`. Of several the one that has the most of the fields. */
function formSentTo(
  html: string,
  pageUrl: string,
  actionUrl: string,
  { fields = [], method = "post" }: { readonly fields?: readonly string[]; readonly method?: string } = {},
): string | undefined {
  const withoutQuery = (url: string) => url.replace(/[?#].*/s, "");
  const forms = formsIn(html).filter((form) =>
    tagsIn(form, "form").some(
      (tag) =>
        (tag.get("method")?.toLowerCase() || "get") === method &&
        withoutQuery(joinUrl(pageUrl, tag.get("action") ?? "")) === withoutQuery(actionUrl),
    ),
  );
  const countIn = (form: string) => {
    const names = shownNamesIn(form);
    return fields.filter((field) => names.includes(field)).length;
  };
  return forms.sort((left, right) => countIn(right) - countIn(left))[0];
}

/** What a form holds under one name before anybody fills it in. */
interface Preset {
  readonly name: string;
  readonly value: string;
  readonly isHidden: boolean;
}

const ATTRIBUTES = `((?:"[^"]*"|'[^']*'|[^<>"'])*)`;
const CONTROL = new RegExp(
  `<(select|textarea)\\b${ATTRIBUTES}>(.*?)</\\1\\s*>|<input\\b${ATTRIBUTES}>`,
  "gis",
);
const OPTION = new RegExp(`<option\\b${ATTRIBUTES}>([^<]*)`, "gi");
const NOT_SENT = ["submit", "button", "image", "reset", "file", "password"];

/** An attribute without a value, such as "checked". */
const isMarked = (attributes: string, name: string) =>
  new RegExp(`\\s${name}(?=[\\s=/]|$)`, "i").test(attributes.replace(/"[^"]*"|'[^']*'/g, '""'));

function chosenOptions(attributes: string, content: string): string[] {
  const options = [...content.matchAll(OPTION)].map(([tag, marks = "", text = ""]) => ({
    isChosen: isMarked(marks, "selected"),
    value:
      tagsIn(`${tag.replace(/>[^>]*$/, "")}>`, "option")[0]?.get("value") ?? withoutEntities(text.trim()),
  }));
  const chosen = options.filter(({ isChosen }) => isChosen);
  return (chosen.length > 0 || isMarked(attributes, "multiple") ? chosen : options.slice(0, 1)).map(
    ({ value }) => value,
  );
}

/** What a browser sends of a form that nobody has filled in, without its buttons. */
function presetsIn(form: string): Preset[] {
  return [...form.matchAll(CONTROL)].flatMap(
    ([control, kind = "input", outer = "", content = "", own = ""]) => {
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
      const valuesOf: Record<string, () => string[]> = {
        select: () => chosenOptions(marks, content),
        textarea: () => [withoutEntities(content.replace(/^\r?\n/, ""))],
        input: () => [tag.get("value") ?? (isBox ? "on" : "")],
      };
      return (valuesOf[kind.toLowerCase()]?.() ?? []).map((value) => ({
        name,
        value,
        isHidden: type === "hidden",
      }));
    },
  );
}

interface FormFields {
  /** In lower case. */
  readonly method: string;
  readonly names: readonly string[];
  readonly hidden: readonly string[];
  /** Without the record's own values the system would empty what the caller leaves out. */
  readonly changesRecord?: boolean;
}

/**
 * A record may be locked, or lack a field that others have: the system would pass over such a value in silence. What is
 * left on its page may be the form that deletes it, which has the same address and only buttons.
 */
function assertTakes(form: string | undefined, given: readonly string[], known: readonly string[]): void {
  const shown = shownNamesIn(form ?? "");
  const isIt = known.some((name) => shown.includes(name));
  const missing = given.filter((name) => !shown.includes(name));
  if (isIt && missing.length === 0) return;
  throw new Error(
    `The page of this record has no form ${isIt ? `with ${missing.join(", ")}` : "to change it"}, so nothing was sent`,
  );
}

/**
 * The form as a browser would send it once these fields are filled in: a box that is ticked from the start would else
 * arrive as unticked. A field of null is not sent, but for the hidden one that stands for an unticked box. Without the
 * form only hidden fields are taken, since a page has those of other forms too.
 */
export function filledForm(
  page: { readonly html: string; readonly url: string },
  actionUrl: string,
  { names, hidden, method, changesRecord }: FormFields,
  given: Readonly<Record<string, unknown>>,
): Record<string, unknown> {
  const form = formSentTo(page.html, page.url, actionUrl, { fields: names, method });
  if (changesRecord) assertTakes(form, Object.keys(given), names);
  const presets = presetsIn(form ?? page.html).filter(
    ({ name, isHidden }) => form || (isHidden && hidden.includes(name)),
  );
  const filled: Record<string, unknown> = Object.create(null);
  for (const name of new Set([...presets.map((preset) => preset.name), ...Object.keys(given)])) {
    const own = presets.filter(
      (preset) => preset.name === name && (preset.isHidden || given[name] === undefined),
    );
    const values = own.map(({ value }) => value);
    const value = given[name] ?? (values.length > 1 ? values : values[0]);
    if (value !== undefined) filled[name] = value;
  }
  return filled;
}

/**
 * Whether the page gives, without its scripts, what a browser would send of this form. A hidden value may be renewed by
 * a script, as a token is, but not be made by one.
 */
export function isWrittenOut(
  page: { readonly html: string; readonly url: string },
  actionUrl: string,
  method: string,
  sent: readonly { readonly name: string; readonly value: string }[],
): boolean {
  const fields = sent.map(({ name }) => name);
  const presets = presetsIn(formSentTo(page.html, page.url, actionUrl, { fields, method }) ?? "");
  const lines = (text: string) => text.replaceAll("\r\n", "\n");
  return (
    presets.length === sent.length &&
    presets.every(
      ({ name, value, isHidden }, at) =>
        name === sent[at]?.name && ((isHidden && value !== "") || lines(value) === lines(sent[at].value)),
    )
  );
}

const LINK = /<a\b[^<>]*?\shref=(["'])(?:https?:\/\/[^/"']*)?([^"'#]*).*?\1[^<>]*>/gis;
/** Marks the address of a link, by characters that no text has. */
const MARKED = /\uE000(.*?)\uE001/g;
/** "customers/12" and "orderId=3". A longer value in a query may be a key. */
const RECORDS =
  /[\w-]+\/(?:\d{1,15}|[\da-f]{24}|[\da-f]{8}-[\da-f-]{27})(?=[/?&;]|$)|(?<=[?&;])(?:id|\w*(?:[_-]id|I[dD]))=\d{1,15}(?=[&;]|$)/g;
const MOST_RECORDS = 3;

/**
 * Many lists show no ids, and only by its id can another tool be told which record is meant. The whole address stays
 * out: that of a row's last link may delete the record, or hold a key of the user.
 */
function withRecords(line: string): string {
  const text = line.replace(MARKED, "").replace(/ +/g, " ").trim();
  const words = text.split(/[^\w-]+/);
  const named = [...line.matchAll(MARKED)].flatMap(([, url = ""]) => url.match(RECORDS) ?? []);
  const unseen = [...new Set(named)].filter((record) => !words.includes(record.replace(/.*[/=]/, "")));
  return text && unseen.length > 0 ? `${text} [${unseen.slice(0, MOST_RECORDS).join(", ")}]` : text;
}

/** One line for each block and table row, with " | " between the cells. */
export function readableText(html: string): string {
  const text = html
    .replace(UNSEEN, "")
    .replace(LINK, "\uE000$2\uE001")
    .replace(/\s+/g, " ")
    .replace(/<\/t[dh]>/gi, " | ")
    .replace(BLOCK_TAGS, "\n")
    .replace(/<\/?[a-z!](?:"[^"]*"|'[^']*'|[^<>"'])*>/gi, "");
  const lines = withoutEntities(text).split("\n");
  return lines.map(withRecords).filter(Boolean).join("\n");
}

function noticesIn(html: string, notices: RegExp): string[] {
  return [...html.replace(UNSEEN, "").matchAll(notices)]
    .map(([element]) => readableText(element))
    .filter(Boolean);
}

/**
 * Many systems answer a form that they refuse with the status 200, the form again and a complaint. Empty without one.
 * `before` is the page as it was: a badge "3 overdue" that stood there too says nothing about the form. A notice of
 * success outweighs any complaint.
 */
export function complaintAboutForm(html: string, actionUrl: string, before = ""): string {
  if (!formSentTo(html, actionUrl, actionUrl)) return "";
  const fresh = (notices: RegExp) => {
    const earlier = noticesIn(before, notices);
    return noticesIn(html, notices).filter((notice) => !earlier.includes(notice));
  };
  return fresh(SUCCESSES).length > 0 ? "" : fresh(COMPLAINTS).join("\n");
}
