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
import { struckCaptionsIn, watchCaptions } from "./captions.ts";
import { bringBackStretches } from "./changed-fields.ts";
import { renewNamed, watchChapterNumbers } from "./chapter-numbers.ts";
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
import { CONTENTS_TO_RENEW, watchContents } from "./contents.ts";
import { type Field, fieldsIn, placeOfField, textOfField, writeField } from "./fields.ts";
import { movedWords } from "./moved-words.ts";
import {
  brokenRows,
  type NamedList,
  namedIn,
  numbersChanged,
  type Renumbered,
  TAKEN_OUT,
  withUnnumbered,
} from "./named-numbers.ts";
import { neighboursChanged } from "./neighbours.ts";
import { deadReferences, movedCopies } from "./places.ts";
import { rename } from "./places-when-rejected.ts";
import { watchSecondCaptions } from "./second-captions.ts";
import { asBefore, countedOn, typedClausesIn } from "./typed-clauses.ts";
import {
  ADDED,
  type CountedText,
  isAdded,
  type Line,
  OF_FIELD,
  type TypedReference,
  typedReferences,
  writtenAnew,
} from "./typed-references.ts";

const MAX_LISTED = 30;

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

interface State extends CountedText {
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
    rejected: others[0]?.clauses,
    texts: linesOf(parts, fields, new Set(copies.values())),
  };
}

/** What somebody has `moved` was there before their changes. */
function linesOf(
  parts: readonly Document[],
  fields = parts.flatMap(fieldsIn),
  moved: ReadonlySet<Element> = new Set(),
): Map<Element, Line> {
  const ofFields = new Set(fields.flatMap(({ pieces }) => pieces));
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

/**
 * To be called before a change of the `file`, which is `final` if it accepts all tracked ones, and its answer after that.
 * This tells what a reader has to check: references that are typed as plain text, and those whose number is not certain,
 * each with the number that its clause has now. Typed ones that were renewed are told with what they were. A mere `isRefusal`
 * of all tracked changes brings back the figures that the typed ones name.
 */
export async function watchReferences(
  file: OfficePackage,
  final = false,
  isRefusal = false,
): Promise<
  (tracking?: Tracking | null) => Promise<{
    numbersChanged?: Record<string, string>;
    numbersToRenew?: Record<string, string>;
    referencesToCheck?: Record<string, string>;
    typedReferencesRenewed?: Record<string, string>;
    captionsOutOfOrder?: Record<string, string>;
    contentsToCheck?: Record<string, string>;
    note?: string;
  }>
> {
  if (!file.has(MAIN)) return async () => ({});
  const before = await stateOf(file);
  const clausesTyped = typedClausesIn(await file.part(MAIN), before.clauses);
  const followChapters = await watchChapterNumbers(file);
  const renewCaptions = await watchCaptions(file, final);
  const struckCaptions = struckCaptionsIn(await file.part(MAIN));
  const followCaptions = await watchSecondCaptions(file);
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
    // One place may name several things, as "第二条第(二)项" does.
    const toCheck = new Map<string, Set<string>>();
    const tell = (place: string, now: string) =>
      toCheck.set(place, (toCheck.get(place) ?? new Set()).add(now || TAKEN_OUT));
    for (const field of after.fields) {
      const change = changeOf(field, { ...before, targets }, after, final);
      if (change?.isCertain) writeField(field, change.text, tracking);
      else if (change) tell(placeOfField(field), change.text);
    }
    if (tracking && broughtBack.size)
      for (const one of parts.flatMap(paragraphsIn)) bringBackStretches(one, tracking);
    const ofChapters = await followChapters(tracking);
    const captions = await renewCaptions(tracking);
    for (const [place, now] of [...captions.toCheck, ...followCaptions(tracking)]) tell(place, now);
    const present = { ...after, texts: linesOf(await textPartsOf(file)) };
    // Where no change waits any more, what was there before them all was counted without them.
    const first =
      after.counts.length === 1 && before.counts.find(({ reading }) => reading === "all rejected");
    const newTexts = new Map([...present.texts].filter(([paragraph]) => !before.texts.has(paragraph)));
    const moved = movedWords(before.texts, present.texts);
    const places = new Map([...moved].map(([place, one]) => [one, place]));
    const placeOf = (one: Element) => places.get(one) ?? one;
    const wasAt = (place: Element) => moved.get(place) ?? place;
    const byFormer = <T>(all: ReadonlyMap<Element, T>) =>
      new Map([...all].map(([place, one]) => [wasAt(place), one]));
    /** Each clause for the paragraph that it was. */
    const standing = { ...present, clauses: byFormer(present.clauses), texts: byFormer(present.texts) };
    const typedHere = typedClausesIn(
      await file.part(MAIN),
      after.clauses,
      new Map([...clausesTyped].map(([one, clause]) => [placeOf(one), clause])),
    );
    const typedNow = asBefore(typedHere, wasAt);
    const { typed } = captions;
    const living = new Map([...captions.was, ...ofChapters.was]);
    const counted = new Map([...captions.now, ...ofChapters.now()]);
    const isCountedAnew = [...living].some(([one, { label }]) => counted.get(one)?.label !== label);
    const signs = new Set([...living.values()].map(({ label }) => wordsBefore(label)));
    // A text may still name one that is struck out, while the next has its number.
    const struck = [...(isCountedAnew ? struckCaptions : [])].flatMap(([one, was]) => {
      const now = counted.get(one);
      const isSame = now?.label.replace(/\s/g, "") === was.label.replace(/\s/g, "");
      return signs.has(wordsBefore(was.label)) ? [[one, isSame && now ? now : was] as const] : [];
    });
    const was = new Map([...struck, ...living]);
    const typedClauses = new Map([...clausesTyped].filter(([one]) => !was.has(one)));
    const typedCounted = countedOn(typedClauses, typedNow);
    const { earlier, unsure, isTextEarlier } = captions;
    const wasEarlier = new Map([...[...was].filter(([one]) => !unsure.has(one)), ...(earlier ?? [])]);
    const words = [...was.values()].flatMap(({ label }) => {
      const word = wordsBefore(label);
      return [word, word.replace(/^(\p{L}{3})\p{L}+$/u, "$1")];
    });
    const formulas = new Set([...was.values()].map(({ label }) => label));
    const isOfClause = ({ typed: text }: Line, start: number, end: number) =>
      !words.some((one) => one && wordsBefore(text.slice(0, end)).endsWith(one)) &&
      !(/[（(]\s*$/.test(text.slice(0, start)) && formulas.has(`(${text.slice(start, end)})`));
    const named = (all: readonly Renumbered[], more: Partial<Parameters<typeof namedIn>[1]> = {}) =>
      namedIn(all, { before: before.texts, present: present.texts, ...more });
    const namedClauses = (all: readonly Renumbered[], more: Parameters<typeof named>[1] = {}) =>
      named(all, { present: standing.texts, ...more });
    const areBack = isRefusal && after.counts.length === 1;
    const inCaptions = (labels: ClauseNumbers, more: Parameters<typeof named>[1] = {}) =>
      areBack
        ? []
        : named([{ before: labels, now: counted, of: "captions" }], {
            chapterOf: ofChapters.chapterOf,
            ...more,
          });
    const ofCaptions = [
      ...inCaptions(was, earlier && isTextEarlier ? { isMeant: isAdded } : {}),
      ...(earlier ? inCaptions(wasEarlier, { isMeant: (...place) => !isAdded(...place) }) : []),
      ...inCaptions(typed, { before: newTexts }),
    ];
    const ofClauses = [
      ...(first
        ? [
            ...typedReferences(
              { ...before, ...first },
              standing,
              (...place) => isOfClause(...place) && !isAdded(...place),
            ),
            ...typedReferences(before, standing, (...place) => isOfClause(...place) && isAdded(...place)),
          ]
        : typedReferences(before, standing, isOfClause)),
      ...typedReferences(
        { ...before, clauses: typedClauses },
        { ...standing, clauses: typedCounted },
        (...place) => isOfClause(...place) && (!isRefusal || isAdded(...place)),
      ),
    ];
    const clauses: Renumbered = { before: before.clauses, now: standing.clauses, of: "clauses" };
    const typedOnes: Renumbered = { before: typedClauses, now: typedCounted, of: "clauses" };
    // Whoever renumbers clauses by hand has written the new references by the new numbers.
    const areRenumbered = [...typedClauses].some(
      ([one, { label }]) => (typedNow.get(one)?.label ?? label) !== label,
    );
    const newNamingCaptions = writtenAnew(
      eachIn(inCaptions(was, { before: present.texts, former: before.texts })),
      { ...before, clauses: was },
      { ...present, clauses: counted },
      true,
    );
    const allBefore = { ...before, clauses: new Map([...before.clauses, ...typedClauses]) };
    const allNow = { ...standing, clauses: new Map([...standing.clauses, ...typedCounted]) };
    const newNamingClauses = writtenAnew(
      [
        ...eachIn(
          namedClauses(areRenumbered ? [clauses] : [clauses, typedOnes], {
            before: standing.texts,
            former: before.texts,
          }),
        ),
        ...typedReferences({ ...before, texts: standing.texts }, standing, isOfClause, before.texts),
      ],
      allBefore,
      allNow,
    );
    const clausesBefore = (first || before).clauses;
    // What was typed before the changes that are refused is right again.
    const renumbered = [{ ...clauses, before: clausesBefore }, ...(isRefusal ? [] : [typedOnes])];
    const unnumbered: Renumbered = {
      before: withUnnumbered(clausesBefore, before.texts),
      now: withUnnumbered(standing.clauses, standing.texts),
      of: "paragraphs without a number",
    };
    const followed = renewNamed(
      ofCaptions,
      { unsure, struck: ofChapters.struck, paragraphs: [...present.texts.keys()] },
      tracking,
    );
    const isTold = (paragraph: Element, number: { end: number }) =>
      ofClauses.some(
        (one) =>
          one.paragraph === paragraph &&
          one.end >= number.end &&
          !/\p{N}/u.test(standing.texts.get(paragraph)?.shown.slice(number.end, one.end) ?? ""),
      );
    const otherwiseNamed = [
      ...namedClauses(
        [...renumbered, unnumbered],
        first ? { isMeant: (...place) => !isAdded(...place) } : {},
      ),
      ...(first ? namedClauses([clauses], { isMeant: isAdded }) : []),
      ...(isRefusal ? namedClauses([typedOnes], { isMeant: isAdded }) : []),
    ].filter(
      ({ paragraph, start, numbers }) =>
        numbers.some(
          (one) => one.isTyped && one.things.some(({ was, now }) => was !== now) && !isTold(paragraph, one),
        ) &&
        // Its own number is told with the others that have to follow.
        !(typedCounted.has(paragraph) && !standing.texts.get(paragraph)?.shown.slice(0, start).trim()),
    );
    for (const one of newNamingCaptions) tell(followed.placeNow(one), one.now);
    for (const one of [
      ...otherwiseNamed,
      // A text that is back isn't new.
      ...(areBack ? [] : newNamingClauses),
      ...ofClauses,
      ...(isRefusal
        ? []
        : neighboursChanged({ ...allBefore, captions: living }, { ...allNow, captions: counted })),
    ]) {
      const place = followed.placeNow({ ...one, paragraph: placeOf(one.paragraph) });
      const article = "article" in one ? one.article : "";
      tell(article ? article + place.slice(place.indexOf("[")) : place, one.now);
    }
    for (const [place, now] of followed.toCheck) tell(place, now);
    // Whoever gets the final text sees the old ones, too.
    for (const [place, now] of Object.entries(await deadReferences(file)))
      if (!toCheck.has(place) && (final || !(place in dead))) tell(place, now);
    const isOld = contents.renew(after.clauses, tracking);
    const contentsToCheck = final ? contents.toCheck(after.clauses) : [];
    const [listed, renewed] = [
      listOf([...toCheck].map(([place, all]) => [place, [...all].join(", ")])),
      listOf(followed.renewed),
    ];
    const changed = listOf(
      numbersChanged(
        [
          ...(areBack ? [] : [{ before: was, now: counted, of: "captions" } as const]),
          { ...clauses, before: clausesBefore },
          // Nobody renumbers these but who writes the text.
          { before: typedClauses, now: typedNow, of: "clauses" },
        ],
        before.texts,
      ),
    );
    const toRenew = listOf(
      numbersChanged([{ before: typedNow, now: typedCounted, of: "clauses" }], standing.texts),
    );
    if (isOld && tracking) bringBackClauses(await file.part(MAIN), tracking, before.texts);
    contents.close();
    for (const paragraph of parts.flatMap(paragraphsIn)) dropFormerNumbers(paragraph, before.texts);
    return {
      ...(changed.length > 0 && { numbersChanged: Object.fromEntries(changed) }),
      ...brokenRows(was, counted, [...present.texts.keys()]),
      ...(toRenew.length > 0 && { numbersToRenew: Object.fromEntries(toRenew) }),
      ...(listed.length > 0 && { referencesToCheck: Object.fromEntries(listed) }),
      ...(renewed.length > 0 && { typedReferencesRenewed: Object.fromEntries(renewed) }),
      ...(contentsToCheck.length > 0 && { contentsToCheck: Object.fromEntries(contentsToCheck) }),
      ...(isOld && { note: CONTENTS_TO_RENEW }),
    };
  };
}

/** The numbers in them that have changed. */
const eachIn = (lists: readonly NamedList[]): TypedReference[] =>
  lists.flatMap(({ paragraph, start, end, numbers }) =>
    numbers
      .flatMap(({ things }) => things)
      .filter(({ was, now }) => was !== now)
      .map(({ meant, now }) => ({ paragraph, start, end, meant, now, article: "" })),
  );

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

/** "table" of "See Table 2", which is no chapter 2. */
const wordsBefore = (number: string) => number.replace(/[\s\p{N}.–-]+$/u, "").toLowerCase();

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
