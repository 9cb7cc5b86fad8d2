/*
 * Word counts its clauses whenever it shows a file, but what a reference to one shows only when somebody tells it to. So
 * whoever moves a clause renews the references.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { type Reading, spellNumber } from "../../../shared/word-numbering/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import {
  linesOfParagraph,
  nearest,
  paragraphsIn,
  piecesAndBreaksOf,
  textOfPiece,
  textPartsOf,
} from "../templates/paragraphs.ts";
import { bringBackClauses, type Tracking } from "../templates/tracked-changes.ts";
import { watchCaptionRows } from "./caption-rows.ts";
import { choicesCounted, watchCaptions } from "./captions.ts";
import { bringBackStretches, makeText } from "./changed-fields.ts";
import { watchChapterNumbers } from "./chapter-numbers.ts";
import {
  articlesOf,
  type ClauseNumbers,
  clauseNumbersIn,
  GONE,
  isStruckOut,
  isThere,
  MAIN,
  withoutNumbers,
} from "./clause-numbers.ts";
import { withMixedRows } from "./clause-rows.ts";
import { withoutNewGaps } from "./closed-gaps.ts";
import { CONTENTS_TO_RENEW, watchContents } from "./contents.ts";
import {
  type Field,
  fieldsIn,
  isCountedByWord,
  isOfSources,
  placeOfField,
  textOfField,
  writeField,
} from "./fields.ts";
import { clausesInWords, wordsInNoOrder } from "./headings-in-words.ts";
import { type LinesToCheck, linesToCheck } from "./lines-to-check.ts";
import { movedWords } from "./moved-words.ts";
import { notesNamed } from "./note-words.ts";
import { columnsOf } from "./numbered-lines.ts";
import { brokenRows, nameIn, numbersChanged, TAKEN_OUT, wordOf } from "./numbered-things.ts";
import { ADDED, type Line, OF_FIELD } from "./numbers-in-lines.ts";
import { deadReferences, movedCopies } from "./places.ts";
import { rename } from "./places-when-rejected.ts";
import { watchSecondCaptions } from "./second-captions.ts";
import { subClausesDue } from "./sub-clauses.ts";
import {
  asBefore,
  countedOn,
  inNoOrder,
  numberedTwice,
  type TypedClause,
  typedClausesIn,
} from "./typed-clauses.ts";
import { looksIn } from "./uncounted-clauses.ts";

const MAX_LISTED = 30;
/** Of a clause that its text goes on behind. */
const LONGEST_LINE = 60;

const REFERENCE = /^\s*(REF|NOTEREF)\s+"?([^\s"\\]+)/i;
const NOTE_FORMATS = ["decimal", "lowerRoman", "upperRoman", "lowerLetter", "upperLetter", "chineseCounting"];

/** The clause that a bookmark begins in, and the mark of a note inside it. */
interface Target {
  readonly paragraph: Element;
  /** Struck out, and nobody has decided on it. */
  readonly isGone: boolean;
  readonly note?: Element;
  readonly isNoteGone?: boolean;
  /** Else it may be what was left of a clause that went, and stand in the next one. */
  readonly hasText?: boolean;
}

interface Count {
  readonly reading: Reading;
  /** A clause that somebody has moved in tracked changes has the number of its struck copy, if that is counted. */
  readonly clauses: ClauseNumbers;
  readonly struckCopies: ReadonlyMap<Element, Element>;
  readonly notes: readonly Element[];
}

interface State {
  readonly clauses: ClauseNumbers;
  readonly texts: ReadonlyMap<Element, Line>;
  readonly fields: readonly Field[];
  /** What each field shows, by its first element. */
  readonly shown: ReadonlyMap<Element, string>;
  readonly targets: ReadonlyMap<string, Target>;
  /** The copy that stays of what has moved in tracked changes, by the one that is struck out. */
  readonly copies: ReadonlyMap<Element, Element>;
  /** With all changes accepted. */
  readonly counted: Count;
  /** What a reference shows may also have been counted before somebody's changes, or with all that lies there. */
  readonly counts: readonly Count[];
}

async function stateOf(file: OfficePackage): Promise<State> {
  const text = await file.part(MAIN);
  const parts = await textPartsOf(file);
  const fields = parts.flatMap(fieldsIn);
  const isMarked = ["ins", "del", "moveFrom", "moveTo"].some((name) => elementsIn(text, name).length > 0);
  const copies = isMarked ? await movedCopies(file) : new Map<Element, Element>();
  const countIn = async (reading: Reading) => {
    const isBefore = reading === "all rejected";
    const clauses = [...(await clauseNumbersIn(file, reading))];
    return {
      reading,
      clauses: new Map(
        clauses.map(([one, number]) => [(isBefore && copies.get(one)) || one, number] as const),
      ),
      struckCopies: new Map(isBefore ? [...copies].map(([struck, copy]) => [copy, struck] as const) : []),
      notes: notesIn(text, reading),
    };
  };
  const counted = await countIn("all accepted");
  const others = isMarked ? [await countIn("all rejected"), await countIn("as it lies there")] : [];
  return {
    fields,
    shown: new Map(fields.map((field) => [field.mark, textOfField(field)])),
    targets: targetsIn(text),
    copies,
    clauses: counted.clauses,
    counted,
    counts: [counted, ...others],
    texts: linesOf(parts, fields, new Set(copies.values())),
  };
}

/** What somebody has `moved` was there before their changes. */
function linesOf(
  parts: readonly Document[],
  fields = parts.flatMap(fieldsIn),
  moved: ReadonlySet<Element> = new Set(),
): Map<Element, Line> {
  const ofFields = new Set(fields.filter(isCountedByWord).flatMap(({ pieces }) => pieces));
  const typedIn = (piece: Element) =>
    ofFields.has(piece) ? textOfPiece(piece).replace(/./gs, OF_FIELD) : textOfPiece(piece);
  return new Map(
    parts.flatMap(paragraphsIn).map((paragraph) => {
      const pieces = piecesAndBreaksOf(paragraph);
      const isOld = (piece: Element) => moved.has(paragraph) || isThere(piece, "all rejected");
      const all = elementsIn(paragraph, "*").filter(({ localName }) =>
        /^(?:t|delText)$/.test(localName ?? ""),
      );
      // Whoever has struck out the words before a number has looked at it.
      const isBehindStruck = (piece: Element) => all[all.indexOf(piece) - 1]?.localName === "delText";
      const addedIn = (piece: Element) => {
        const text = textOfPiece(piece);
        const looked = !isOld(piece) ? text : isBehindStruck(piece) ? (/^\S*/.exec(text)?.[0] ?? "") : "";
        return ADDED.repeat(looked.length).padEnd(text.length);
      };
      const line = {
        typed: pieces.map(typedIn).join(""),
        shown: pieces.map(textOfPiece).join(""),
        added: pieces.map(addedIn).join(""),
      };
      return [paragraph, line] as const;
    }),
  );
}

function notesIn(text: Document, reading: Reading): Element[] {
  return ["footnoteReference", "endnoteReference"]
    .flatMap((name) => elementsIn(text, name))
    .filter((note) => !note.getAttribute("w:customMarkFollows") && isThere(note, reading));
}

function targetsIn(text: Document): Map<string, Target> {
  const targets = new Map<string, Target>();
  const open = new Map<string | null, string>();
  const waiting: string[] = [];
  for (const one of elementsIn(text, "*")) {
    const kind = one.localName ?? "";
    if (kind === "bookmarkStart") {
      const name = (one.getAttribute("w:name") ?? "").toLowerCase();
      open.set(one.getAttribute("w:id"), name);
      waiting.push(name);
    } else if (kind === "bookmarkEnd") open.delete(one.getAttribute("w:id"));
    else if (/^(?:foot|end)noteReference$/.test(kind))
      for (const name of open.values()) {
        const target = targets.get(name);
        if (target && !target.note)
          targets.set(name, { ...target, note: one, isNoteGone: nearest(one, GONE) !== null });
      }
    else if (/^(?:t|delText)$/.test(kind))
      for (const name of open.values()) {
        const target = targets.get(name);
        if (target && !target.hasText) targets.set(name, { ...target, hasText: true });
      }
    // One may begin between two paragraphs.
    const paragraph = waiting.length > 0 && (kind === "p" ? one : nearest(one, ["p"]));
    if (paragraph)
      for (const name of waiting.splice(0)) targets.set(name, { paragraph, isGone: isStruckOut(paragraph) });
  }
  return targets;
}

/** How a number is written. `levels` is how many labels of its path are. */
interface Form {
  readonly levels: number;
  readonly write: (target: Target, count: Count) => string;
}

/**
 * Word's manual leaves open which marks fall away between the labels of several levels and behind the last. What a
 * reference showed before tells it.
 */
const ENDINGS: readonly ((text: string) => string)[] = [
  (text) => text.replace(/\.+$/, ""),
  (text) => text.replace(/\.(?=\p{P}|$)/gu, ""),
  (text) => text.replace(/[^\p{L}\p{N}]+$/u, ""),
  (text) => text,
];

function formsOf(kind: string, switches: ReadonlySet<string>): Form[] {
  if (kind === "NOTEREF")
    return NOTE_FORMATS.map((format) => ({
      levels: 0,
      write: ({ note }, { notes }) => {
        const same = notes.filter(({ localName }) => localName === note?.localName);
        return note && same.includes(note) ? spellNumber(same.indexOf(note) + 1, format) : "";
      },
    }));
  const levels = switches.has("n") ? [1] : switches.has("w") ? [9] : switches.has("r") ? [1, 2, 3, 4, 9] : [];
  const endings = switches.has("t")
    ? ENDINGS.map((end) => (text: string) => end(text.replace(/^\P{N}+/u, "")))
    : ENDINGS;
  return levels.flatMap((most) =>
    endings.map((end) => ({
      levels: most,
      write: ({ paragraph }, { clauses }) =>
        end((clauses.get(paragraph)?.path ?? []).slice(-most).join("")).replace(/\s/g, " "),
    })),
  );
}

export interface ToCheck extends LinesToCheck {
  readonly numbersChanged?: Record<string, string>;
  readonly numbersToRenew?: Record<string, string>;
  readonly referencesToCheck?: Record<string, string>;
  readonly captionsOutOfOrder?: Record<string, string>;
  readonly clausesOutOfOrder?: Record<string, string>;
  readonly contentsToCheck?: Record<string, string>;
  readonly note?: string;
  readonly liveCitations?: string;
}

const LIVE_CITATIONS =
  "Citations or the list of sources in this text are made by a program such as the user's reference manager. It writes their numbers and entries anew, and knows nothing that is typed here: where you have added, moved or taken out a source, tell the user to do so there. A citation whose number you change becomes plain text.";

const figuresIn = (line: Line | undefined): number => line?.shown.match(/\p{Nd}+/gu)?.length ?? 0;

/**
 * To be called before a change of the `file`, which is `final` if it accepts all tracked ones, and its answer after that.
 * This renews what Word counts, and tells what a reader has to check: references whose number is not certain, each with the
 * number that its clause has now, and the lines of the text with typed numbers that others have now. A mere `isRefusal` of
 * all tracked changes makes these right again. One that `leavesContents` has another beside it, which renews these.
 */
export async function watchReferences(
  file: OfficePackage,
  final = false,
  isRefusal = false,
  leavesContents = false,
): Promise<(tracking?: Tracking | null) => Promise<ToCheck>> {
  if (!file.has(MAIN)) return async () => ({});
  for (const field of choicesCounted(await file.part(MAIN))) makeText(field);
  const before = await stateOf(file);
  const looks = looksIn(before.texts.keys());
  const columns = columnsOf(before.texts.keys());
  const clausesTyped = await typedClausesIn(file, before.clauses);
  const followChapters = await watchChapterNumbers(file);
  const renewCaptions = await watchCaptions(file, final);
  const followCaptions = await watchSecondCaptions(file);
  const compareRows = await watchCaptionRows(file);
  const dead = await deadReferences(file);
  const contents = await watchContents(file, contentsIn(before, final));
  return async (tracking = null) => {
    const broughtBack = tracking
      ? bringBackClauses(await file.part(MAIN), tracking, before.texts)
      : new Map<string, string>();
    const parts = await textPartsOf(file);
    for (const part of broughtBack.size ? parts : []) rename(part, broughtBack);
    const targets = new Map(before.targets);
    for (const [name, back] of broughtBack) {
      const target = before.targets.get(name);
      if (target) targets.set(back.toLowerCase(), target);
    }
    const after = await stateOf(file);
    const toCheck = new Map<string, string>();
    for (const field of after.fields) {
      const change = changeOf(field, { ...before, targets }, after, final);
      if (change?.isCertain) writeField(field, change.text, tracking);
      else if (change) toCheck.set(placeOfField(field), change.text);
    }
    if (tracking && broughtBack.size)
      for (const one of parts.flatMap(paragraphsIn)) bringBackStretches(one, tracking);
    const ofChapters = await followChapters(tracking);
    const captions = await renewCaptions(tracking);
    for (const [place, now] of [...captions.toCheck, ...followCaptions(tracking)]) toCheck.set(place, now);
    const texts = linesOf(await textPartsOf(file));
    // Where no change waits any more, what was there before them all was counted without them.
    const first =
      after.counts.length === 1 && before.counts.find(({ reading }) => reading === "all rejected");
    const moved = movedWords(before.texts, texts);
    const places = new Map([...moved].map(([place, one]) => [one, place]));
    const wasAt = (place: Element) => moved.get(place) ?? place;
    const byFormer = <T>(all: ReadonlyMap<Element, T>) =>
      new Map([...all].map(([place, one]) => [wasAt(place), one]));
    const typedHere = await typedClausesIn(
      file,
      after.clauses,
      new Map([...clausesTyped].map(([one, clause]) => [places.get(one) ?? one, clause])),
    );
    const rows = compareRows({
      was: new Map([...captions.was, ...ofChapters.was]),
      now: new Map([...captions.now, ...ofChapters.now()]),
    });
    const { was, now: counted } = rows;
    // "Figure 3 suggests…" is a sentence where a caption has that name, and was one while the caption had it.
    const typedAlone = withoutNames(clausesTyped, was);
    const isSentence = (one: Element) => clausesTyped.has(one) && !typedAlone.has(one);
    const typedHereAlone = withoutNames(asBefore(typedHere, wasAt), counted, isSentence);
    const clausesBefore = (first || before).clauses;
    const standing = byFormer(after.clauses);
    const areBack = isRefusal && after.counts.length === 1;
    const ofCaptions = { before: was, now: rows.unclear };
    const ofClauses = { before: clausesBefore, now: standing };
    const isNumbered = (one: Element) =>
      [standing, clausesBefore, typedHereAlone, typedAlone].some((all) => all.has(one));
    const textsNow = areBack ? before.texts : byFormer(texts);
    const inWords = withMixedRows(
      { texts: before.texts, counted: clausesBefore, typed: typedAlone, captions: was },
      { texts: textsNow, counted: standing, typed: typedHereAlone, captions: byFormer(counted) },
      clausesInWords(before.texts, textsNow, isNumbered),
    );
    const [typedClauses, typedNow] = [
      without(typedAlone, inWords.before),
      without(typedHereAlone, inWords.now),
    ];
    const paragraphs = [...texts.keys()].map(wasAt);
    const typedCounted = withoutNewGaps(typedClauses, typedNow, countedOn(typedClauses, typedNow), textsNow);
    for (const [one, clause] of subClausesDue(
      { before: typedClauses, now: typedNow },
      {
        order: [...before.texts.keys()],
        clauses: new Map([...clausesBefore, ...typedClauses, ...inWords.before]),
      },
      { order: paragraphs, clauses: new Map([...standing, ...typedCounted, ...inWords.counted]) },
    ))
      typedCounted.set(one, clause);
    const notes = notesNamed(before.counted.notes);
    const lines = areBack
      ? {}
      : linesToCheck(
          [
            ofCaptions,
            ofClauses,
            { before: typedClauses, now: typedCounted },
            { before: inWords.before, now: inWords.counted },
          ],
          {
            texts: before.texts,
            captions: was,
            clauses: new Map([...clausesBefore, ...typedClauses, ...inWords.before]),
            notes,
          },
          {
            texts: byFormer(texts),
            captions: byFormer(counted),
            clauses: new Map([...standing, ...typedNow, ...inWords.now]),
            // Whoever turns changes down has the notes back that were counted before these.
            notes: isRefusal ? notes : notesNamed(after.counted.notes, notes),
          },
          {
            written: byFormer(after.texts),
            typed: captions.typed,
            inWords,
            columns: { before: columns, now: () => byFormer(columnsOf(texts.keys())) },
            inNoOrder: new Set([...inNoOrder(typedClauses), ...wordsInNoOrder(inWords)]),
            looks: { before: looks, now: () => byFormer(looksIn(texts.keys())) },
            isSettled: Boolean(first),
          },
        );
    // Whoever gets the final text sees the old ones, too.
    for (const [place, now] of Object.entries(await deadReferences(file)))
      if (!toCheck.has(place) && (final || !(place in dead))) toCheck.set(place, now);
    const isOld = !leavesContents && contents.renew(after.clauses, tracking);
    const hasIndex = renewIndexes(after.fields);
    const contentsToCheck = final ? contents.toCheck(after.clauses) : [];
    const listed = listOf([...toCheck]);
    const changed = listOf(
      numbersChanged([
        ...(areBack ? [] : [{ before: was, now: counted }]),
        ofClauses,
        // Nobody renumbers these but who writes the text.
        { before: typedClauses, now: typedNow },
      ]),
    );
    const toRenew = listOf(numbersChanged([{ before: typedNow, now: typedCounted }]));
    const rowsBroken = brokenRows(typedClauses, typedNow, paragraphs);
    const lineOf = (one: Element) => (textsNow.get(one)?.shown ?? "").trim().slice(0, LONGEST_LINE);
    const clausesBroken = rowsBroken.length
      ? rowsBroken
      : numberedTwice(typedClauses, typedNow, typedCounted).map(
          ([above, below]) =>
            [typedNow.get(below)?.label ?? "", `${lineOf(above)} | ${lineOf(below)}`] as const,
        );
    if (isOld && tracking) bringBackClauses(await file.part(MAIN), tracking, before.texts);
    contents.close();
    for (const paragraph of parts.flatMap(paragraphsIn)) dropFormerNumbers(paragraph, before.texts);
    const hasMoreNumbers = ([one, line]: readonly [Element, Line]) =>
      figuresIn(line) > figuresIn(before.texts.get(wasAt(one)));
    const mayNameSources = "linesToCheck" in lines || [...texts].some(hasMoreNumbers);
    return {
      ...(!areBack && before.fields.some(isOfSources) && mayNameSources && { liveCitations: LIVE_CITATIONS }),
      ...(changed.length > 0 && { numbersChanged: Object.fromEntries(changed) }),
      ...(rows.broken.length > 0 && { captionsOutOfOrder: Object.fromEntries(rows.broken) }),
      ...(clausesBroken.length > 0 && { clausesOutOfOrder: Object.fromEntries(clausesBroken) }),
      ...(toRenew.length > 0 && { numbersToRenew: Object.fromEntries(toRenew) }),
      ...lines,
      ...(listed.length > 0 && { referencesToCheck: Object.fromEntries(listed) }),
      ...(contentsToCheck.length > 0 && { contentsToCheck: Object.fromEntries(contentsToCheck) }),
      ...((isOld || hasIndex) && { note: CONTENTS_TO_RENEW }),
    };
  };
}

/** Each change of the text may move what they list to another page. Of one whose text has no marks, Word would leave nothing. */
function renewIndexes(fields: readonly Field[]): boolean {
  const ofKind = (kind: RegExp) => fields.filter(({ instruction }) => kind.test(instruction));
  const indexes = ofKind(/^\s*XE\s/).length ? ofKind(/^\s*INDEX\b/) : [];
  for (const { mark } of indexes) mark.setAttribute("w:dirty", "true");
  return indexes.length > 0;
}

const without = <T>(all: ReadonlyMap<Element, T>, others: ReadonlyMap<Element, unknown>): Map<Element, T> =>
  new Map([...all].filter(([one]) => !others.has(one)));

/** Without those that begin with the name of a caption, as that itself does. */
function withoutNames(
  clauses: ReadonlyMap<Element, TypedClause>,
  captions: ClauseNumbers,
  isOther: (paragraph: Element) => boolean = () => false,
): Map<Element, TypedClause> {
  // The "(1)" beside a formula has no word, and "1 Introduction" does not begin with it.
  const names = new Set([...captions.values()].flatMap(({ label }) => (wordOf(label) ? nameIn(label) : [])));
  return new Map([...clauses].filter(([one, { label }]) => !isOther(one) && !names.has(nameIn(label))));
}

/** One that somebody's changes had renewed may be back: nobody is to decide on a change from 3 to 3. */
function dropFormerNumbers(paragraph: Element, before: State["texts"]): void {
  const changes = ["ins", "del"].flatMap((name) => elementsIn(paragraph, name));
  if (!changes.length || linesOfParagraph(paragraph) === before.get(paragraph)?.shown) return;
  for (const author of new Set(changes.map((one) => one.getAttribute("w:author") ?? "")))
    bringBackStretches(paragraph, { author });
}

type Places = (readonly [place: string, what: string])[];

const listOf = (places: Places): Places =>
  places.length > MAX_LISTED
    ? [...places.slice(0, MAX_LISTED), ["…", `${places.length - MAX_LISTED} more`]]
    : places;

const contentsIn = ({ counts, targets }: State, isFinal: boolean): Parameters<typeof watchContents>[1] => ({
  ...{ counts, isFinal },
  placeNamed: (name) => targets.get(name.toLowerCase()),
});

/** For a copy that is printed. */
export async function renewContents(
  file: OfficePackage,
): Promise<{ readonly isOld: boolean; readonly toCheck: Record<string, string> }> {
  if (!file.has(MAIN)) return { isOld: false, toCheck: {} };
  const state = await stateOf(file);
  const contents = await watchContents(file, contentsIn(state, true));
  const isOld = contents.renew(state.clauses, null);
  contents.close();
  return { isOld, toCheck: Object.fromEntries(contents.toCheck(state.clauses)) };
}

/**
 * Null where the reference shows what it should, or what became of it is none of this change's doing. A final text has old
 * ones right as well.
 */
function changeOf(
  field: Field,
  before: State,
  after: State,
  isFinal: boolean,
): { text: string; isCertain: boolean } | null {
  const [, kind = "", name = ""] = REFERENCE.exec(field.instruction) ?? [];
  const [was, target] = [before, after].map(({ targets }) => targets.get(name.toLowerCase()));
  const copy = target && !target.note && after.copies.get(target.paragraph);
  const now = copy ? { paragraph: copy, isGone: false } : target;
  const [old, shown] = [before.shown.get(field.mark), oneSpaced(textOfField(field))];
  const isGone = (target: Target | undefined) =>
    kind.toUpperCase() === "NOTEREF" ? !target?.note || target.isNoteGone : !target || target.isGone;
  if (!was || isGone(was) || !old || !shown) return null;
  if (!now || isGone(now)) return { text: TAKEN_OUT, isCertain: false };

  const switches = new Set(
    [...field.instruction.matchAll(/\\([a-z])/gi)].map(([, one = ""]) => one.toLowerCase()),
  );
  const forms = formsOf(kind.toUpperCase(), switches);
  const knownAs = (written: (text: string) => string) =>
    before.counts
      .flatMap((count) =>
        forms.map((form) => ({
          ...{ count, form },
          rest: restBehind(written(form.write(was, count)), written(old)),
        })),
      )
      .find(({ rest }) => rest !== null && (!rest || switches.has("p")));
  const mayBeOld = isFinal && kind.toUpperCase() === "REF";
  const known = knownAs((text) => text) ?? (mayBeOld ? knownAs(withoutNumbers) : undefined);
  const number = known?.form.write(now, after.counted);
  // Where somebody's changes wait for a decision, a number that was counted without them may stay right.
  const isDecided = known?.count === before.counted || after.counts.length === 1;
  if (number && isDecided && shown === oneSpaced(old)) {
    if (leavesOutArticle(was, before, known?.form) && hasOtherArticle(was, now, [before, after]))
      return {
        text: (after.counted.clauses.get(now.paragraph)?.path ?? []).join(" "),
        isCertain: false,
      };
    const text = number + known?.rest;
    const [stoodInside, standsInside] = [
      isInSameArticle(field, was, before, known?.form),
      isInSameArticle(field, now, after, known?.form),
    ];
    return text === shown ? null : { text, isCertain: stoodInside === standsInside };
  }
  const [whole] = formsOf(kind.toUpperCase(), new Set("w"));
  const [former, present] = [whole?.write(was, before.counted), whole?.write(now, after.counted)];
  const isRight = forms.some((form) => form.write(now, after.counted) === shown);
  const isOfThisChange = former !== present || shown !== oneSpaced(old) || (mayBeOld && present);
  return forms.length && isOfThisChange && !isRight
    ? { text: present || "no number", isCertain: false }
    : null;
}

const oneSpaced = (text: string) => text.replace(/\s/g, " ");

/** With `\p`, Word writes "above" or "below" behind the number. Null where something else is shown. */
function restBehind(number: string, shown: string): string | null {
  const rest = oneSpaced(shown).slice(number.length);
  return number && oneSpaced(shown).startsWith(number) && /^(?:(?: |(?=\p{sc=Han}))[\p{L} ]+)?$/u.test(rest)
    ? rest
    : null;
}

const leftOutBy = ({ paragraph }: Target, { counted }: State, form?: Form): readonly string[] =>
  (counted.clauses.get(paragraph)?.path ?? []).slice(0, -(form?.levels || 9));

const leavesOutArticle = (...reference: Parameters<typeof leftOutBy>): boolean =>
  leftOutBy(...reference).length > 0;

/** "§ 3 Abs. 2" has become "§ 4 Abs. 1": the number of its own says nothing any more. */
const hasOtherArticle = (was: Target, now: Target, [before, after]: readonly [State, State]): boolean =>
  articlesOf(before.counted.clauses).get(was.paragraph) !==
  articlesOf(after.counted.clauses).get(now.paragraph);

/** Then the reference may leave the number of the article out. */
function isInSameArticle(field: Field, target: Target, state: State, form?: Form): boolean {
  const own = nearest(field.mark, ["p"]);
  const from = (own && state.counted.clauses.get(own)?.path) ?? [];
  const leftOut = leftOutBy(target, state, form);
  return leftOut.length > 0 && leftOut.every((label, level) => label === from[level]);
}
