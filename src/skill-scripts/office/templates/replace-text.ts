/*
 * Rewords an Office file by an object of phrases and their new wordings, and answers with what was
 * changed, what wasn't found and what a reader should check. replaceIn takes out of the phrases
 * what other modules handle, such as pages, figures and rows, and gives the rest to
 * replacePhrases, which rewrites the paragraphs in place and reports by phrase. Many helpers work
 * in two halves: a call before the rewriting notes how things stand, and a later one settles or
 * names what became of them. The order of calls therefore matters, and the result is written near
 * the end, after the refusals.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { Document, Element } from "@xmldom/xmldom";
import * as z from "zod";
import { withoutSmallSigns } from "../../../shared/small-signs/index.ts";
import { asTyped, withNumbersInOrder } from "../../../shared/text-direction/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { followTitle, propertiesOf } from "../file-properties.ts";
import { untouchedSourceOf } from "../later-changes.ts";
import { leftToRead } from "../left-to-read.ts";
import { noteSources, noteTakenOut } from "../made-files.ts";
import {
  extensionOf,
  type OfficeCall,
  officeCommand,
  readJson,
  refusal,
  writeChanged,
} from "../office-call.ts";
import {
  elementsIn,
  extensionOfDocument,
  OfficePackage,
  PACKAGE_EXTENSIONS,
  TEMPLATES,
} from "../office-package.ts";
import { dropPreview } from "../package-links.ts";
import { pdfStays } from "../pdf/bold-words.ts";
import { sheetParts } from "../sheets/sheet-text.ts";
import { followHeaders } from "../sheets/table-headers.ts";
import { followTexts } from "../sheets/texts-in-formulas.ts";
import { numbersTurned, writeAsTyped } from "../sheets/texts-of-cells.ts";
import { boxesToCheck } from "../slides/boxes-to-check.ts";
import { settleLines } from "../slides/lines-of-slides.ts";
import { PHOTOS_AND_FILMS, writeUnsigned } from "../unsigned-copy.ts";
import { showsWords, watchFields } from "../word/changed-fields.ts";
import { watchFigures } from "../word/changed-figures.ts";
import { type ClauseNumbers, clauseNumbersIn, MAIN } from "../word/clause-numbers.ts";
import { headingLevels } from "../word/contents.ts";
import { keepCounted } from "../word/counted-numbers.ts";
import { nameFieldsAfter } from "../word/fields-that-went.ts";
import { forgetOldText } from "../word/form.ts";
import { wordsIn } from "../word/length-of-text.ts";
import { isInFile, nameMarksAfter, watchMarks } from "../word/marks-in-text.ts";
import { type Edit, moveMarks } from "../word/marks-that-move.ts";
import { NamedFormulas, watchFormulasAlone } from "../word/named-formulas.ts";
import { fillNewContents } from "../word/new-contents.ts";
import { NewFormulas } from "../word/new-formulas.ts";
import { hasMarkOfNote, partNotes, putNotes, withoutMarksOfNotes } from "../word/new-notes.ts";
import { partPictures, putPictures } from "../word/new-pictures.ts";
import { watchNewReferences } from "../word/new-references.ts";
import { dropUnmarkedNotes } from "../word/notes.ts";
import { replaceInNumbering } from "../word/numbering-texts.ts";
import { keepPlacesOfMoved, placesIn } from "../word/places.ts";
import { watchPlaces } from "../word/places-when-rejected.ts";
import { watchReferences } from "../word/references.ts";
import { watchRoomBelowFigures } from "../word/room-below-figures.ts";
import { renewSavedPages } from "../word/saved-pages.ts";
import { subClausesOf } from "../word/sub-clauses.ts";
import { watchTranslated } from "../word/translated-references.ts";
import { romanOf } from "../word/typed-numbers.ts";
import { leaveAsterisks, partTitles, watchLooks } from "../word/word-looks.ts";
import { placeOf, placesToCheck, textLeft } from "./changed-places.ts";
import {
  addAbove,
  addBelow,
  clauseFor,
  clausesThatMove,
  closeTabs,
  dressNewNumber,
  isNumberLeft,
  isSameLine,
  mendBookmarks,
  moveClause,
  openTabs,
  partLines,
  removeEmptied,
  watchBetween,
  withLinesThatMove,
} from "./clauses.ts";
import { withoutNumbersOfWord } from "./counted-lines.ts";
import { DecidedChanges } from "./decided-changes.ts";
import { plainChanges, SIGNS } from "./differences.ts";
import { watchLines } from "./empty-lines.ts";
import { watchFiguresBeside } from "./figures-beside-text.ts";
import { figuresOnPages, partStanding } from "./figures-on-pages.ts";
import { removeComments } from "./final-text.ts";
import { closeGaps, withGapsBetween } from "./gaps-between-sentences.ts";
import { hiddenRunsOf, hiddenTexts } from "./hidden-text.ts";
import { watchOwners } from "./left-in-place.ts";
import { withLettersAsFound } from "./letters-as-found.ts";
import { isLastInList, leaveUncounted, linesToSign, NO_CLAUSE } from "./lines-to-sign.ts";
import { formatOf } from "./looks.ts";
import { fillEmptyCell, watchFirstLines } from "./looks-in-cells.ts";
import { partAtLooks } from "./looks-of-new-words.ts";
import type { UnclearLooks } from "./models-of-lines.ts";
import { isAmong, withNamedLines } from "./named-lines.ts";
import { putParts } from "./named-parts.ts";
import {
  placeInRow,
  ROW,
  refuseRowInCell,
  rowsNamed,
  takeOutRows,
  watchRowsLeftEmpty,
} from "./named-rows.ts";
import { followCells, openNamesAndNotes } from "./names-and-notes.ts";
import { hasHeading, partHeadings, watchNewHeadings } from "./new-headings.ts";
import { beginPages, partPages } from "./new-pages.ts";
import { partAtEmptyLines, partAtMarks, stylesIn } from "./new-paragraphs.ts";
import { addRows, joinRowsAbove } from "./new-rows.ts";
import { writeNumbersAsNamed } from "./numbers-as-read.ts";
import { mendNumbersGivenAgain, mendTrackedNumbers, numbersWithBlanks } from "./numbers-turned.ts";
import {
  linesOfParagraph,
  linkAround,
  namesOfTextParts,
  nearest,
  paragraphsIn,
  piecesOf,
  replaceInParagraph,
  textOfParagraph,
  textPartsOf,
} from "./paragraphs.ts";
import {
  asRead,
  isInNewWording,
  OUTSIDE_NAMES,
  phrasePattern,
  SIGNS_OF_ORDER,
  writeAsGiven,
} from "./phrases.ts";
import { hasPictureInLine, withMarksInAnswer } from "./pictures-in-lines.ts";
import { copiedBeside, withMarksInRows } from "./pictures-in-rows.ts";
import { closeSigns, openSigns } from "./signs-of-word.ts";
import { watchSmallLetters, withLettersAsStored } from "./small-letters.ts";
import { checkSpellingIn, isCheckedIn, languageNamed } from "./spelling.ts";
import { numberLooks, withoutMarks } from "./standing-out.ts";
import { strikeFigures } from "./struck-figures.ts";
import { closeBoxes, openBoxes } from "./tick-boxes.ts";
import { type Tracking, trackInParagraph } from "./tracked-changes.ts";
import { keepAmountsOfRemarks, newRowsIn, turnText } from "./turned-text.ts";
import { withSignsAsStored } from "./typed-signs.ts";
import { partsWithWords } from "./unseen-texts.ts";
import { findLeft, partsWithoutText, replaceUnseen } from "./unseen-words.ts";
import { isWithinWord } from "./word-finder.ts";
import { openWordsBesideCells } from "./words-beside-cells.ts";

/** A footer may stand there once for all slides, and a chart's title in the chart. */
const BESIDE_TEXT =
  /^(?:ppt\/slide(?:Layouts|Masters)\/\w+|\w+\/(?:charts\/chart|diagrams\/(?:data|drawing))\d*)\.xml$/;

/**
 * An empty phrase is kept out, since it would be found between any two letters. An empty wording
 * is allowed and takes the words out.
 */
const phrasesSchema = z.record(z.string().min(1), z.string());
/**
 * An empty object is refused here. With --final, --accept or --reject it is fine, as there is
 * something to do without phrases, and replaceIn then reads by the looser schema.
 */
export const changesSchema = phrasesSchema.refine(
  (changes) => Object.keys(changes).length > 0,
  "expected at least one phrase",
);

const FORMS = [
  "FILE",
  "FILE CHANGES.json [OUTPUT] [--track AUTHOR] [--any] [--words]",
  "FILE CHANGES.json OUTPUT [--final] [--accept NAME] [--reject NAME] [--everywhere] [--language de-DE]",
  "FILE OUTPUT --unsigned",
];

/**
 * Changes wording, and the side that it runs from, in a text that it first makes final if so told. All phrases are
 * replaced in one pass, so that no new text is replaced again.
 */
export const replaceText = officeCommand(FORMS, (call) => {
  // Made anew for each call and shared: replaceIn opens and closes it on the text, while inAnswer
  // has the same one for what is said afterwards.
  const formulas = new NamedFormulas();
  return withMarksInAnswer(() => formulas.inAnswer(() => replaceIn(call, formulas)));
});

/**
 * The phrases grow fewer on the way down: each step takes those that it handles and hands on the
 * rest, until `changes` holds what goes to the paragraphs and rows. Then come the rewriting, the
 * check whether enough was found, the repairs around the new text, and the saving. A new step has
 * to stand on the right side of each of these.
 */
async function replaceIn(call: OfficeCall, namedFormulas: NamedFormulas): Promise<object> {
  // Photos and films are taken as input with --unsigned alone. That way ends two lines below,
  // before anything tries to open them as a package.
  const signed = call.options.unsigned ? PHOTOS_AND_FILMS : [];
  const source = call.input(...PACKAGE_EXTENSIONS, ...TEMPLATES.keys(), ".pdf", ...signed);
  if (call.options.unsigned) return writeUnsigned(call, source);
  if (extensionOf(source) === ".pdf") throw await pdfStays(source, call.env);
  const { track: author, final, accept, reject, any, everywhere, words: isWhole } = call.options;
  // One of the three is enough. It allows an empty object of phrases, and it lets a result be
  // written even if nothing in the text changes.
  const isDeciding = Boolean(final || accept || reject);
  const language = call.options.language === undefined ? null : languageNamed(call.options.language);
  // The beginning ".do" covers documents and templates alike: .docx, .docm, .dotx and .dotm. The
  // same test stands further down wherever a step is for Word.
  if ((author !== undefined || isDeciding) && !extensionOf(source).startsWith(".do"))
    throw refusal(
      "WRONG_FORMAT",
      "Only Word files keep tracked changes. Leave --track, --final, --accept and --reject out.",
    );
  if (author !== undefined && everywhere)
    throw refusal(
      "USAGE",
      "What is to be gone everywhere can't stay as a tracked change. Leave --track out.",
    );
  // The bytes as they were are kept beside the opened package, because writeChanged and
  // noteTakenOut need them at the end, when the package has long been changed.
  const former = await readFile(source);
  const file = await OfficePackage.open(former, source);
  // The switch for the steps that are for Word alone, not just for notes. With --everywhere it is
  // off too, and the phrases then go to the text without being parted for notes, titles or
  // headings.
  const canHaveNotes = extensionOf(source).startsWith(".do") && !everywhere;
  // Without a changes file this is null, which later ends the call with a list of the marked looks
  // and writes nothing.
  const changesGiven = call.wordsLeft
    ? await readJson(call.input(), isDeciding ? phrasesSchema : changesSchema)
    : null;
  // From here to closeSigns, right before the file is saved, the text is in its opened form.
  // Phrases are compared with that form, so text must not be compared before this line or after
  // the closing.
  openSigns(await textPartsOf(file));
  const allText = (await textPartsOf(file)).flatMap(paragraphsIn);
  writeNumbersAsNamed(allText, Object.keys(changesGiven ?? {}), await stylesIn(file));
  // These numbers serve to read the phrases. Decided changes and new rows may alter the paragraphs
  // afterwards, so `clauses` is worked out again before the replacing.
  const numbers = changesGiven && canHaveNotes ? await clauseNumbersIn(file) : null;
  const asked =
    changesGiven && numbers
      ? namedFormulas.open(allText, withoutNumbersOfWord(numbers, changesGiven, allText), numbers)
      : changesGiven;
  // Marks of notes go before the letters are matched with those stored, and pictures are taken out
  // next. `given` is the result: what was asked for, in the signs of the file. Later checks for
  // "nothing changed" compare with it and not with `changes`.
  const named =
    asked && canHaveNotes ? withLettersAsStored(withoutMarksOfNotes(asked, allText), allText) : asked;
  const { changes: pictured, pictures } = partPictures(canHaveNotes && named ? named : {});
  const given =
    named && withSignsAsStored(canHaveNotes ? pictured : named, allText, canHaveNotes && language === null);
  // Kept as a function because it runs twice: now for the main text, and again for the charts,
  // names and notes that are opened further down.
  const asGiven = (paragraphs: readonly Element[]) => writeAsGiven(paragraphs, Object.keys(given ?? {}));
  asGiven(allText);
  const looks = await numberLooks(file, await textPartsOf(file));
  if (!given) return { marked: looks.all() };
  const nameInLine = canHaveNotes ? watchSmallLetters(allText) : null;
  // New formulas are taken out of the wordings here and put into the text after the replacing, by
  // formulas.put. Notes and pictures go the same way.
  const formulas = new NewFormulas(canHaveNotes);
  const worded = formulas.partFromAll(given);
  const { changes: wordings, notes } = canHaveNotes ? partNotes(worded) : { changes: worded, notes: [] };
  // With --everywhere the wordings are used as they stand, and signs for looks in them aren't
  // prepared.
  const placed = everywhere ? wordings : looks.prepare(wordings);
  const phrases = canHaveNotes ? partTitles(placed) : placed;
  const extension = extensionOfDocument(source);
  // A translation, a final copy or one without names is another file, and people need the first one too.
  const isOther = isDeciding || everywhere || language || extension !== extensionOf(source);
  // The names of the file and of its changes have been taken from the call by now, so a word that
  // is left names the output. Without one, the source is written over, unless the result is
  // another kind of file or a copy that should stand beside it.
  const output = call.wordsLeft || isOther ? call.outputOf(source, extension) : source;
  // One date is used for the whole call, so the tracked changes of one run belong together. Null
  // means that wording is replaced directly.
  const tracking = author ? { author, date: new Date(), isHidden: await hiddenRunsOf(file) } : null;
  const isWord = canHaveNotes && !language;
  // True when each wording equals its phrase once looks are left aside, as in "Note: on Monday"
  // and "<1>Note:</1> on Monday". It is true for an empty object as well, so a bare --final is
  // compared with its former content too.
  const isSaidAgain =
    isWord && Object.entries(given).every(([phrase, text]) => withoutLooks(phrase) === withoutLooks(text));
  const contentBefore = isSaidAgain ? contentOf(await textPartsOf(file)) : "";
  // The watchers for moved places, references, marks and captions start before settle() takes the
  // decided changes out of the text, since afterwards they couldn't see what had been there. The
  // looks are read again behind it, because the paragraphs may be others by then.
  const decided = isDeciding ? await DecidedChanges.of(file, { accept, reject, final }) : null;
  if (decided) await keepPlacesOfMoved(file, decided.isLeaving);
  // Holds for a plain --reject without phrases: nothing is accepted, nothing made final and no
  // word replaced.
  const isRefusal = Boolean(reject && !accept && !final) && Object.keys(given).length === 0;
  const renewReferences = await watchReferences(file, final, isRefusal);
  const nameMarks = await nameMarksAfter(file);
  const nameCaptions = await watchFigures(file);
  const commentsRemoved = final ? await removeComments(file) : [];
  const settled = await decided?.settle();
  if (settled) looks.lookAgain();
  const keepPlaces = await watchPlaces(file, tracking);
  const settleFigures = isWord ? await watchFiguresBeside(file) : null;
  const keepFiguresApart = await watchRoomBelowFigures(file);
  const nameLeft = isWord ? await watchOwners(file) : null;
  // Has the shape of what putParts gives, so that files other than Word's go through the same
  // steps below with their phrases untouched.
  const unparted = { changes: phrases, places: new Map<string, string[]>() };
  const ofParts = canHaveNotes ? await putParts(file, phrases, tracking) : unparted;
  // The chain runs from ofParts.changes to `paged`, `left`, ofFigures.changes and `changes`. A
  // phrase that one step takes is missing from the next, and has to come back through `struck` or
  // `pages` to be counted.
  const { changes: paged, pages } = partPages(ofParts.changes);
  const bodies = canHaveNotes && file.has(MAIN) ? elementsIn(await file.part(MAIN), "body") : [];
  const figuresOfPages = figuresOnPages(pages, bodies);
  const { changes: left, standing } = partStanding(paged, figuresOfPages);
  const ofFigures = canHaveNotes
    ? await strikeFigures(file, withMarksInRows(left, bodies), tracking)
    : {
        ...{ changes: left, places: unparted.places, named: new Set<Element>() },
        ...{ putNumbered: () => [], putBack: () => undefined },
      };
  const changes = canHaveNotes ? partHeadings(ofFigures.changes) : ofFigures.changes;
  // Phrases settled without replacePhrases, with the captions to show for them. They join `places`
  // after the replacing. Where a phrase is in several of these lists, the last one counts, as a
  // Map keeps the later entry.
  const struck = new Map([
    ...[...ofParts.places, ...ofFigures.places],
    ...standing.map((phrase): [string, string[]] => [phrase, [phrase]]),
  ]);
  // Comes before the parts are read, so that the words beside cells are among the paragraphs.
  // closeWords undoes it once the looks are settled.
  const closeWords = await openWordsBesideCells(file);
  const parts = await textPartsOf(file);
  openBoxes(parts);
  const paragraphs = parts.flatMap(paragraphsIn);
  // The text of each paragraph right before it is reworded, by the element itself. Later steps
  // tell from it what changed, and a paragraph that isn't in it counts as new. It is taken after
  // the signs and boxes are opened, so that opening them is no change.
  const before = new Map(paragraphs.map((one) => [one, textOfParagraph(one)]));
  // With a language named, these are the paragraphs not yet in it. If there are none, the whole
  // text is taken as still to translate; without a language both lists stay empty here.
  const foreign = language ? paragraphs.filter((one) => !isCheckedIn(language, one)) : [];
  const toTranslate = (language && !foreign.length ? paragraphs : foreign).map(linesOfParagraph);
  // Word tracks no changes in a chart.
  const besideText = author ? [] : file.names(BESIDE_TEXT);
  // These parts are read even where no phrase concerns them. While changes are tracked the list is
  // empty, and names and notes stay closed as well.
  const others = await Promise.all(besideText.map((name) => file.part(name)));
  const beside = author ? null : await openNamesAndNotes(file);
  // The Set keeps a paragraph that comes from both sources from being replaced twice, which would
  // also count its places twice.
  const aside = [...new Set([...others.flatMap(paragraphsIn), ...(beside?.paragraphs ?? [])])];
  asGiven(aside);
  const all = [...paragraphs, ...aside];
  toTranslate.push(...(beside?.paragraphs ?? []).map(linesOfParagraph));
  // A phrase may go over tabs and the ends of lines, which that text lacks.
  // A translation has one wording for all rows that say the same.
  const isForAll = Boolean(everywhere || language);
  // Rows are looked for before anything is replaced, since they are named by their old words. A
  // phrase that names a row is kept from the ordinary replacing further down.
  const rows = await withNamedLines(
    file,
    await rowsNamed(file, parts, changes, isForAll, tracking !== null),
    paragraphs,
    changes,
  );
  const nameRowsLeftEmpty = watchRowsLeftEmpty(parts);
  const inCells = rows.rewordings.flatMap((one) => Object.keys(one.changes));
  // A phrase over several cells or lines is cut into its pieces, as one cell holds just one of
  // them: "Rent\t900" gives "Rent" and "900".
  const lines = [...Object.keys(changes), ...inCells].flatMap((phrase) =>
    phrase.split(/[\t\n]/).filter(Boolean),
  );
  lines.sort((one, other) => other.length - one.length);
  // Says whether a text has a piece of some phrase. Longer ones come first, since the first
  // alternative that fits is taken. Without phrases it falls back to "$^", which fits an empty
  // text alone, while an empty pattern would fit everything.
  const anyLine = new RegExp(lines.map(phrasePattern).join("|") || "$^", "u");
  // An earlier version wrote signs into cells, and a formula would not find the new text with one.
  for (const cell of paragraphs)
    if (cell.localName !== "p" && anyLine.test(textOfParagraph(cell)))
      for (const piece of piecesOf(cell)) piece.textContent = asTyped(piece.textContent ?? "");
  // What follows, up to the new rows, notes the state before the rewriting and returns functions
  // to call afterwards. A null stands for a step that this kind of file doesn't need, which is why
  // the later calls have "?.".
  const addReferences = canHaveNotes ? watchNewReferences(paragraphs) : null;
  const renewLooks = extensionOf(source).startsWith(".do")
    ? // An empty cell may be filled in.
      watchLooks(parts, (text) => !text.trim() || anyLine.test(text))
    : null;
  const nameFields = canHaveNotes ? nameFieldsAfter(parts) : null;
  const nameFormulasAlone = canHaveNotes ? watchFormulasAlone(parts) : null;
  const keepTranslated = canHaveNotes && language ? watchTranslated(parts) : null;
  const setHeadings = canHaveNotes ? await watchNewHeadings(file, parts, Object.values(changes)) : null;
  // Keyed by paragraph, and read here because the steps above may have changed lists and
  // paragraphs. replacePhrases needs it to treat a numbered clause unlike a plain line.
  const clauses = await clauseNumbersIn(file);
  const subClauses = canHaveNotes ? await subClausesOf(file, clauses) : new Set<string>();
  const levelOf = canHaveNotes ? await headingLevels(file) : () => null;
  const isHeading = (paragraph: Element) => levelOf(paragraph) !== null;
  const leaveLabelsBold = isWord ? watchFirstLines(parts) : null;
  // New rows come in before the rewordings, which may reach into them, and empty cells are filled
  // while their rows still stand.
  for (const [row, fresh] of rows.coming) addRows(row, fresh, rows.moving, tracking);
  for (const [cell, picture] of rows.filling) fillEmptyCell(cell, picture, tracking);
  // Each of these sees its own paragraphs and its own phrases, so "900" reworded in one named row
  // leaves the same figure in other rows alone.
  const ofRows = rows.rewordings.map((one) =>
    replacePhrases(one.paragraphs, one.changes, {
      ...{ tracking, clauses, subClauses, isWhole },
      inUsualLook: looks.inUsualLook,
    }),
  );
  // Everything else, without the paragraphs of named rows and without the phrases that rows have
  // used. That keeps both passes apart, and no new text of a row is replaced a second time.
  const ofText = replacePhrases(
    all.filter((one) => !rows.paragraphs.has(one)),
    Object.fromEntries(Object.entries(changes).filter(([phrase]) => !rows.places.has(phrase))),
    {
      ...{ tracking, clauses, subClauses, isWhole, isHeading, named: ofFigures.named },
      isEverywhere: everywhere === true,
      inUsualLook: looks.inUsualLook,
    },
  );
  // These come from the pass over the text alone. The lists after it join the rows with the text,
  // with the text last.
  const { there, leftInNumbers, missing: notSeen, moved, leftBehind } = ofText;
  const replaced = [...ofRows, ofText];
  const places = new Map([...rows.places, ...ofText.places]);
  const unsure = new Set(replaced.flatMap((one) => [...one.unsure]));
  const unclear = new Map(replaced.flatMap((one) => [...one.unclear]));
  const between = new Map(replaced.flatMap((one) => [...one.between]));
  formulas.leaveIn(all.filter(({ nodeName }) => nodeName !== "w:p"));
  await beside?.close();
  // In tracked changes an empty object is passed, so the texts within the numbering keep their
  // wording.
  const numbering = await replaceInNumbering(file, author ? {} : changes, language);
  closeBoxes(parts);
  partAtMarks(parts, tracking);
  // Follows partAtMarks, which parts the paragraph: the lines then come below its first half and
  // above its second.
  for (const [paragraph, lines] of between) addBelow(paragraph, lines, tracking, unclear);
  leaveLabelsBold?.();
  for (const name of ofFigures.putNumbered(parts.flatMap(paragraphsIn))) unclear.delete(name);
  // A new paragraph has no entry in `before`, and the helper gets undefined for its old text.
  for (const one of parts.flatMap(paragraphsIn))
    if (one.nodeName === "w:p") dressNewNumber(one, before.get(one));
  await looks.dressNew(tracking);
  renewLooks?.(tracking, Object.values(changes));
  // Words count as new if a wording has them and its own phrase doesn't. With "see clause 3"
  // changed to "see clause 4", "clause 4" is new and "see" is not.
  const isNew = (words: string) =>
    Object.entries(changes).some(([phrase, text]) => text.includes(words) && !phrase.includes(words));
  const linkReferences = addReferences?.(
    parts.flatMap(paragraphsIn).filter((one) => textOfParagraph(one) !== before.get(one)),
    isNew,
    tracking,
  );
  setHeadings?.(tracking);
  // Compares in the form in which phrases are read, line by line, and skips blank lines. A
  // paragraph without a former text is held against the line itself, so it fits, and new lines
  // count as changed.
  const isChanged = (one: Element, phrase: string) =>
    phrase.split("\n").some((line) => line.trim() && asRead(before.get(one) ?? line).includes(asRead(line)));
  const isNamed = (one: Element, phrase: string) =>
    isAmong(rows.named.get(phrase) ?? new Set(), one, (line) => !before.has(line));
  beginPages(pages, figuresOfPages, parts.flatMap(paragraphsIn), { isChanged, isNamed }, tracking);
  // Still needs the marks that dressNew and the replacing left in the text; withoutMarks takes
  // them out right after it.
  const looksToCheck = await looks.settle(changes, tracking);
  leaveAsterisks(others);
  withoutMarks([...parts, ...others]);
  closeWords();
  // Only rows put in directly are joined with those above. In tracked changes they stay separate.
  if (!tracking) for (const [row, { above }] of rows.coming) if (above.length) joinRowsAbove(row, before);
  const styles = await stylesIn(file);
  if (!author) mendNumbersGivenAgain(paragraphs, changes, styles);
  const { phrases: unseen, sheets } = everywhere
    ? await replaceUnseen(file, changes, all, there)
    : { phrases: new Set<string>(), sheets: {} };
  await followHeaders(file);
  // Looks at the paragraphs from before the rewriting, so added ones aren't counted. The share
  // decides what follows: 6 changed of 10 make a translation, since 12 is more than 10, while 5 of
  // 10 don't.
  const changed = paragraphs.filter((one) => textOfParagraph(one) !== before.get(one));
  // A finished translation that is mended says of all its text that it is one.
  const isTranslated = foreign.length > 0 || 2 * changed.length > paragraphs.length;
  // Turned off with --everywhere, so that the steps for formulas, cells and turned numbers are
  // left out there.
  const isWorkbook = file.has("xl/workbook.xml") && !everywhere;
  const rowsWritten = changed.flatMap((one) => newRowsIn(textOfParagraph(one), before.get(one)));
  if (isWorkbook) await keepAmountsOfRemarks(file, changed);
  // Pairs of old and new text for whole paragraphs. Formulas, cells and the title may repeat a
  // full text, and a phrase from within it would not be enough to find that.
  const wholeTexts = changed.map((one) => [before.get(one) ?? "", textOfParagraph(one)] as const);
  const compared = isWorkbook
    ? await followTexts(file, [...Object.entries(given).map(plainPhrase), ...wholeTexts], isTranslated)
    : null;
  if (isWorkbook) await followCells(file, wholeTexts);
  if (!author) await followTitle(file, wholeTexts);
  // Has to come before `reworded` is made, or struck figures would be missing from the count of
  // replaced phrases.
  for (const [phrase, captions] of struck) places.set(phrase, captions);
  for (const phrase of numbering.replaced) unseen.add(phrase);
  // A text that stands within a formula is found there without regard to capitals, hence the small
  // letters. A phrase found in this way is no longer missing.
  for (const phrase of notSeen) if (compared?.found.has(phrase.toLowerCase())) unseen.add(phrase);
  const missing = notSeen.filter((phrase) => !unseen.has(phrase) && !there.has(phrase));
  const { changedIn: standsIn, ...more } = placesToCheck(there, 1);
  // False when there is nothing to tell. Spreading false, null or undefined into an object adds no
  // keys, and the answer below relies on that throughout.
  const alreadyThere = there.size > 0 && {
    alreadyThere: { places: [...there.values()].flat().length, standsIn, ...more },
  };
  // A phrase that stands for itself changes no words, and is left out of the count unless a page
  // begins with it.
  const beginsPage = (phrase: string) => pages.some((page) => page.phrase === phrase);
  const reworded = new Map(
    [...places].filter(([phrase]) => changes[phrase] !== phrase || beginsPage(phrase)),
  );
  if (language) checkSpellingIn(language, changed);
  // With --any or --everywhere, one place is enough. Otherwise a single missing phrase stops the
  // call: of three phrases with two found, nothing is written.
  const isEnough = any || everywhere ? places.size + unseen.size > 0 : !missing.length;
  // Some places had the new wording already, and whatever else was found stands for itself. A
  // second run with the same phrases ends here, with a refusal or, with --any, an answer that says
  // so.
  const isAllThere =
    there.size > 0 && !unseen.size && [...places.keys()].every((phrase) => given[phrase] === phrase);
  if (isAllThere && !isDeciding && (any || everywhere || !missing.length)) {
    if (!any) throw refusal("NOTHING_CHANGED", ALL_THERE, { ...alreadyThere });
    return { unchanged: ALL_THERE, ...alreadyThere, ...(missing.length > 0 && { notFound: missing }) };
  }
  // An empty object of phrases isn't counted as a failure, so that decided changes alone can go on
  // to be saved.
  const isUnchanged = !isEnough && Object.keys(changes).length > 0;
  // One of many files that has none of the phrases is no failure, and a loop over them goes on.
  if (isUnchanged && any && !everywhere && !isDeciding) {
    const stillIn = await findLeft(file, changes, all);
    return {
      unchanged: "Nothing was written, since no paragraph of this file has one of the phrases.",
      notFound: missing,
      ...(leftInNumbers.length > 0 && { leftInNumbers }),
      ...(Object.keys(stillIn).length > 0 && { stillIn }),
    };
  }
  // By now the package in memory has been rewritten, yet nothing has been saved, so the refusal
  // leaves the source as it was. The search for what is left runs just with --everywhere or
  // --words, and false stands for no search.
  if (isUnchanged)
    throw notFound(
      missing,
      (everywhere || isWhole) && (await findLeft(file, changes, all, { isThorough: everywhere })),
    );
  // Notes, pictures and formulas are put in once it is certain that enough phrases were found.
  // They go into the finished wording, which the replacing no longer touches.
  await putNotes(file, notes);
  const exchanging = tracking ? copiedBeside(rows.exchanging, tracking) : rows.exchanging;
  const { picturesToCheck } = await putPictures(file, pictures, { source, cwd: call.cwd }, exchanging);
  // Asked before formulas.put, so that the new formulas aren't among those it looks at.
  const formulasLeftAlone = nameFormulasAlone?.();
  await formulas.put(await textPartsOf(file), tracking);
  // Takes the marks that the replacing could not place with certainty, gathered from the rows and
  // the text.
  const marksToCheck = await nameMarks(unsure, tracking);
  const commentsTakenOut = [
    commentsRemoved,
    settled?.commentsTakenOut,
    marksToCheck.commentsTakenOut,
  ].flatMap((texts) => texts ?? []);
  // Rows that leave stand until the pictures are in place. With tracking they are marked as taken
  // out and not simply removed.
  const rowsToCheck = takeOutRows(rows.leaving, tracking);
  // References are renewed after the clauses have moved and the rows have gone. The links for new
  // ones follow, and then the places that were noted at the start are kept.
  const toCheck = await renewReferences(tracking);
  await linkReferences?.(file);
  const referencesLost = await keepTranslated?.(file, tracking);
  await keepPlaces();
  if (!author) await partAtEmptyLines(file, parts);
  settleLines(paragraphs, before);
  await turnText(file, parts.flatMap(paragraphsIn), before, tracking);
  if (tracking) mendTrackedNumbers(parts.flatMap(paragraphsIn), changes, { before, styles, tracking });
  // The parts are asked for again rather than taken from `parts`, since the steps above may have
  // added some, such as one for notes.
  ofFigures.putBack(await textPartsOf(file));
  // A clause that moves in tracked changes stands there twice, and each needs its own.
  await dropUnmarkedNotes(file);
  await dropPreview(file);
  // The sum is taken first, so this means that at least one figure, row or picture went or was
  // exchanged, without tracking. In tracked changes the old text has to stay, as the change may be
  // refused.
  if (struck.size + rows.leaving.size + exchanging.size && !author)
    await forgetOldText(file, await file.part(MAIN));
  // Words that only got another look are not gone.
  const gone = Object.fromEntries(
    Object.entries(changes)
      .filter(([phrase]) => !moved.includes(phrase) && !hasPictureInLine(phrase))
      .map(([phrase, text]) => [phrase, text.replace(SIGNS, "")]),
  );
  // Paragraphs that weren't there before the rewriting. They are searched for old words along with
  // the others, and compared with an empty former text.
  const added = parts.flatMap(paragraphsIn).filter((one) => !before.has(one));
  const stillIn = await findLeft(file, gone, [...all.filter(isInFile), ...added], {
    ...{ isThorough: everywhere, isTracked: author !== undefined },
    reworded: [...wholeTexts, ...added.map((one) => ["", textOfParagraph(one)] as const)],
    numbersTakenOut: Object.keys(toCheck.numbersChanged ?? {}),
  });
  const hiddenText = extensionOf(source).startsWith(".do") ? await hiddenTexts(file) : [];
  const notLookedInto = everywhere ? partsWithoutText(file) : [];
  if (isWorkbook) await writeAsTyped(file, changed.map(textOfParagraph));
  // The figures settled here are handed to nameLeft, which thereby knows the paragraphs that were
  // named already.
  const { figuresLeft = [], paragraphs: namedFigures } = settleFigures?.(tracking) ?? {};
  const leftInOldPlace = (await nameLeft?.(leftBehind, namedFigures ?? new Set())) ?? [];
  // Compares what a reader can see, and not the phrases: a wording that only adds a look does
  // change the content. If nothing differs the call is refused, except when changes were to be
  // decided, where the copy is written and the answer says that it is the same.
  const isAsBefore =
    isSaidAgain && !commentsRemoved.length && contentOf(await textPartsOf(file)) === contentBefore;
  if (isAsBefore && !isDeciding) throw NOTHING_CHANGED;
  await keepFiguresApart(tracking);
  // The last steps before saving turn the opened formulas and signs back. A step that compares
  // words belongs above them.
  namedFormulas.close(await textPartsOf(file));
  closeSigns(await textPartsOf(file));
  // Contents that were just filled in make the renewing of saved pages below unnecessary, so one
  // of the two runs at most.
  const filled = setHeadings && (await fillNewContents(file, author !== undefined));
  if (extension === ".docx" && !author && !filled) await renewSavedPages(file);
  const content = await file.save();
  const written = await writeChanged(output, content, { file: source, content: former });
  if (everywhere) noteTakenOut(output, content, former);
  // Nothing is new in a clean copy.
  else if (isDeciding && output !== source && !Object.keys(given).length) noteSources(output, [source]);
  // A translation is another text, and a tracked change may be refused.
  const mayBeOld = changed.length > 0 && !isTranslated && !author;
  // Points to a source that still has the old wording, which would bring it back if the file were
  // made from it again.
  const oldText = mayBeOld ? untouchedSourceOf(output, Object.keys(given)) : null;
  // Most entries appear only when they have something to say. Two parts that use the same key
  // would overwrite each other, the later one winning, so a new entry needs a name of its own.
  return {
    ...written,
    ...(extensionOf(source).startsWith(".do") && { words: await wordsIn(file) }),
    ...(isAsBefore && { unchanged: NOTHING_TO_DECIDE }),
    ...(oldText && { textToCorrect: TEXT_TO_CORRECT(oldText) }),
    replaced: {
      phrases: new Set([...reworded.keys(), ...unseen]).size,
      ...placesToCheck(new Map([...(decided?.places ?? []), ...reworded])),
    },
    ...alreadyThere,
    ...formulas.leftAsText,
    ...tagsShownIn(Object.values(given), await textPartsOf(file)),
    ...picturesToCheck,
    ...(Object.keys(sheets).length > 0 && { sheetsRenamed: sheets }),
    ...(figuresLeft.length > 0 && { figuresLeft }),
    ...(leftInOldPlace.length > 0 && { leftInOldPlace }),
    ...looksToCheck,
    ...nameInLine?.(),
    ...(unclear.size > 0 && { newLinesLookLike: Object.fromEntries(unclear) }),
    ...(isTranslated && textLeft(toTranslate, anyLine, { numbering: numbering.left, changes })),
    ...(file.has("ppt/presentation.xml") && !everywhere && (await boxesToCheck(file, changed, before))),
    ...(isTranslated && isWorkbook && { sheetsNotRenamed: [...(await sheetParts(file)).keys()] }),
    ...(Object.keys(compared?.left ?? {}).length > 0 && { textsLeftInFormulas: compared?.left }),
    ...toCheck,
    ...filled,
    ...marksToCheck,
    ...nameFields?.(tracking),
    ...formulasLeftAlone,
    ...referencesLost,
    ...nameCaptions(),
    ...rowsToCheck,
    ...nameRowsLeftEmpty(),
    ...(commentsTakenOut.length > 0 && { commentsTakenOut }),
    ...(settled?.leftOut.length && { leftOut: settled.leftOut }),
    ...(settled?.changesLeftOf.length && { changesLeftOf: settled.changesLeftOf }),
    ...(isWorkbook && (await numbersTurned(file))),
    ...(await numbersWithBlanks(rowsWritten, () => paragraphs.map(textOfParagraph))),
    ...(missing.length > 0 && { notFound: missing }),
    ...(leftInNumbers.length > 0 && { leftInNumbers }),
    ...(Object.keys(stillIn).length > 0 && { stillIn }),
    ...(notLookedInto.length > 0 && { notLookedInto }),
    ...(everywhere && leftToRead(await wholeTextOf(file), path.basename(output))),
    ...(hiddenText.length > 0 && { hiddenText }),
    ...(await propertiesOf(file)),
  };
}

/** A new wording may be about a tag, and mostly it was to give some words a look. */
function tagsShownIn(wordings: readonly string[], parts: readonly Document[]): object {
  // Finds opening tags that begin with a letter. A wording "Due <b>today</b>" gives "<b>", which
  // is reported if a line of the finished text really shows it, and "<1>" is no such tag.
  const tags = distinct(wordings.flatMap((text) => text.match(/<[a-z][^<>]*>/gi) ?? []));
  const lines = tags.length ? parts.flatMap(paragraphsIn).map(textOfParagraph) : [];
  const shown = tags.filter((tag) => lines.some((line) => line.includes(tag)));
  return shown.length ? { tagsShownAsText: shown } : {};
}

/** With comments. Null for a workbook, most of which is figures in cells. */
async function wholeTextOf(file: OfficePackage): Promise<string | null> {
  if (file.has("xl/workbook.xml")) return null;
  // Some parts are in both lists, and would be read twice otherwise.
  const names = distinct([...namesOfTextParts(file), ...partsWithWords(file)]);
  const parts = await Promise.all(names.map((name) => file.part(name)));
  const lines = parts.flatMap(paragraphsIn).map(textOfParagraph);
  return lines.filter((line) => /[\p{L}\p{N}]/u.test(line)).join("\n");
}

const NOTHING_CHANGED = refusal(
  "NOTHING_CHANGED",
  "Nothing was written, since each phrase stands for itself, and all would be as before. To take a look off some words, mark only those that keep it, such as <1>Note:</1> on Monday.",
);

/**
 * Takes out tags such as "<1>" and "</1>" and asterisks, so "<1>Note:</1> *on* Monday" becomes
 * "Note: on Monday". "<br>" stays, as it is a line break and no look.
 */
const withoutLooks = (text: string) => text.replace(/<(?!br>)\/?\w+>|\*/g, "");

const ALL_THERE =
  "Nothing was written, since each place has the new wording already. To change one of these, name more of the words around it.";

const TEXT_TO_CORRECT = (source: string) =>
  `This file was made from ${source}, which is without this change. Make it there too, if more is to be made from that text.`;

const NOTHING_TO_DECIDE =
  "The file had no tracked changes or comments, so the new one says the same. See whether it is the file that is meant.";

/** What a reader may see change: words with their looks, fields, and marks of changes. */
const contentOf = (parts: readonly Document[]) => {
  // The look of the text before, carried on through the parts. A sign is written only where the
  // look changes, so a word that is split into "No" and "te" with one look gives the same result
  // as "Note" in one piece.
  let last = "";
  return parts
    .flatMap((part) => elementsIn(part, "*"))
    .map((one) => {
      const { localName, textContent } = one;
      if (localName === "t" && textContent) {
        const look = `${linkAround(one) ? "<link>" : ""}${formatOf(one) ?? ""}`;
        const isSame = look === last;
        last = look;
        // Plain words too, which may have lost a look.
        return isSame ? textContent : `<${look}>${textContent}`;
      }
      // Fields and marks of changes leave their name alone, and other elements leave nothing. The
      // text within a mark comes by itself, as an element of its own.
      return /^(?:instrText|fldSimple|ins|del|move\w+|\w+Change)$/.test(localName ?? "")
        ? `<${localName}>`
        : "";
    })
    .join("");
};

/** Enough letters to find a line by. */
const SHOWN_ABOVE = 60;

/**
 * What stands behind the last blank: "the Term" gives "Term", and "Term " gives an empty string.
 */
const lastWordOf = (text: string) => /\S*$/.exec(text)?.[0];

/**
 * Takes the numbered tags for looks out of a phrase and its wording, as a formula holds plain
 * text.
 */
const plainPhrase = (phrase: readonly [string, string]) =>
  phrase.map((text) => text.replace(/<\/?\d+>/g, "")) as [string, string];

/**
 * Paragraphs on slides and in charts. replacePhrases writes no tracked changes into them, even
 * when tracking is on.
 */
const isDrawn = ({ namespaceURI }: Element) => namespaceURI?.includes("drawingml") ?? false;

/** Within a number. Arabic has two of its own, beside which unseen signs may keep it in order. */
const SIGN = String.raw`(?:\p{Cf}*[.,'’٫٬]\p{Cf}*)`;
/**
 * Allows one sign behind the digit, so that "5." and "5" both count.
 */
const ENDS_WITH_DIGIT = new RegExp(String.raw`\p{Nd}${SIGN}?$`, "u");
/**
 * Gathers the digits and signs right before a phrase: "2." before "5 kg" in "2.5 kg".
 */
const MORE_BEFORE = new RegExp(String.raw`(?:\p{Nd}${SIGN}?)+$`, "u");
/**
 * Takes ".50" behind "€ 6" and "a" behind "§ 5". A small letter counts when it stands alone, so
 * the "kg" in "5kg" doesn't make the number longer.
 */
const MORE_BEHIND = new RegExp(String.raw`^(?:(?:${SIGN}?\p{Nd})+|[a-z](?![\p{L}\p{N}]))`, "u");
/**
 * A day and month such as "1.5." or "31.12", with no digit before them. The year behind them is
 * looked at in numberAround.
 */
const DAY_OF_YEAR = /(?<!\p{Nd}\.?)\p{Nd}{1,2}\.\p{Nd}{1,2}\.?$/u;

/**
 * The longer number that a phrase is part of, as "5 kg" is of "15 kg" and "2.5 kg", "€ 6" of "€ 6.50", and "§ 5" of "§ 5a". Whoever
 * calls "clause 5" another one means "clause 5.2" too, if the text has that among its `subClauses`.
 */
function numberAround(
  { 0: phrase, index = 0, input = "" }: RegExpMatchArray,
  subClauses: ReadonlySet<string>,
): string | null {
  const end = index + phrase.length;
  // A year may stand behind the points of a date.
  const isYear = /^\p{Nd}{4}(?!\p{Nd})/u.test(phrase + input.slice(end, end + 4));
  // For a year, points before it don't count: "2024" in "1.5.2024" stands for itself, while the
  // same digits in "12024" are part of a longer number.
  const digits = isYear ? /\p{Nd}+$/u : MORE_BEFORE;
  // Looks back 20 characters at most, which keeps the search short in long paragraphs.
  const before = /^\p{Nd}/u.test(phrase) && digits.exec(input.slice(Math.max(0, index - 20), index))?.[0];
  const behind = input.slice(end, end + 20);
  const after = ENDS_WITH_DIGIT.test(phrase) && MORE_BEHIND.exec(behind)?.[0];
  // The other half of a date: "1.5." in "1.5.2024" is followed by digits, but these are the year,
  // so the day may be replaced.
  const isDate = DAY_OF_YEAR.test(phrase) && /^\.?\p{Nd}{4}(?!\p{Nd})/u.test(behind);
  // Tells a name such as "clause 5" or "§ 5" from a bare figure. A number with a point also counts
  // when it begins the line.
  const isNaming = /[\p{L}§]/u.test(phrase) || (phrase.endsWith(".") && !input.slice(0, index).trim());
  // "Clause 1" is no part of "clause 12.2".
  const [clause = ""] = /[\p{Nd}.]+$/u.exec(phrase) ?? [];
  // Needs a point on one side of the seam: "5" before ".2", or "5." before "2". Then "clause 5" is
  // reworded within "clause 5.2" if the text has a clause 5.2.
  const isParted = clause.endsWith(".") !== behind.startsWith(".");
  const isOfClause = isNaming && isParted && subClauses.has(`${clause}${after}`);
  if (!before && (!after || isDate || isOfClause)) return romanNumberAround(phrase, index, input);
  return `${before || ""}${phrase}${after || ""}`.replace(/\p{Cf}/gu, "");
}

/** As "ANNEX II" is part of "ANNEX III", and "V." of "IV.". */
function romanNumberAround(phrase: string, index: number, input: string): string | null {
  // Widens the phrase to whole words. In "ANNEX III" the phrase "ANNEX II" has "I" behind it;
  // without letters on either side there is no longer number.
  const [before = ""] = /\p{L}*$/u.exec(input.slice(0, index)) ?? [];
  const [behind = ""] = /^\p{L}*/u.exec(input.slice(index + phrase.length)) ?? [];
  if (!before && !behind) return null;
  const whole = before + phrase + behind;
  // Compares the first or last word of both: "II" and "III" differ and are both Roman, so the
  // phrase is left there. "Ann" in "Anna" is no number, and null lets it be replaced.
  const isPart = (part: RegExp) => {
    const [all = ""] = part.exec(whole) ?? [];
    const [own = ""] = part.exec(phrase) ?? [];
    return own !== all && isRoman(own) && isRoman(all);
  };
  return isPart(/^\p{L}+/u) || isPart(/\p{L}+$/u) ? whole : null;
}

/**
 * Small letters are read like capitals, as in "ii". The whole word must be small for that second
 * try.
 */
const isRoman = (word: string) =>
  romanOf(word) > 0 || (word === word.toLowerCase() && romanOf(word.toUpperCase()) > 0);

const SMALL_SIGNS =
  ' The file has plain letters for small raised and lowered signs: write "x2" for "x²", and name more of the words around it where "x2" also stands in line.';

const WHOLE_ROWS =
  " A row of a table in Word or PowerPoint is named whole, as the extracted text shows it, without the marks of changes. Lines above it are its headings, or stand right above it or its table.";

const MARKS_OF_NOTES =
  ' The mark of a note, such as "[^2]", is no text: leave it out where the same words stand in several places. To delete a note, name its own text.';

const NUMBERS_OF_WORD =
  " A number that Word sets before a line is no text: leave it out, and name the line above too where others say the same.";

const LINES_BESIDE =
  ' Of two lines that say the same, one is named with the lines right beside it, or with the heading above it, and these stand in the new wording too: { "Ann Lee\\nRent: € 900": "Ann Lee" } takes out that rent.';

/** `stillIn` are places that only a reader can change. */
export const notFound = (missing: readonly string[], stillIn: Record<string, string[]> | false = false) =>
  refusal(
    "TEXT_NOT_FOUND",
    "Nothing was written. A phrase must stand within one paragraph, have its formulas whole as the extracted text shows them, and be no part of a longer number or, with --words, of a longer word." +
      (missing.some((phrase) => withoutSmallSigns(phrase) !== phrase) ? SMALL_SIGNS : "") +
      (missing.some((phrase) => ROW.test(phrase)) ? WHOLE_ROWS : "") +
      (missing.some((phrase) => phrase.trim().includes("\n") && !ROW.test(phrase)) ? LINES_BESIDE : "") +
      (missing.some(hasMarkOfNote) ? MARKS_OF_NOTES : "") +
      (missing.some((phrase) => /^\p{Nd}+[.)] /u.test(phrase)) ? NUMBERS_OF_WORD : ""),
    { missing, ...(stillIn && Object.keys(stillIn).length > 0 && { stillIn }) },
  );

/** A clause that is put in above a heading is meant for one place. */
function refuseSeveralHeadings(
  phrase: string,
  paragraphs: readonly Element[],
  isHeading: (paragraph: Element) => boolean,
): void {
  const lines = paragraphs.filter((one) => textOfParagraph(one).trim());
  // Blank lines are skipped, so the line shown is the last one with words. A heading that opens
  // the text gives an empty string and still counts as a place.
  const linesAbove = lines.flatMap((one, index) => {
    const above = lines[index - 1];
    return isHeading(one) && textOfParagraph(one) === phrase
      ? ((above && textOfParagraph(above).slice(-SHOWN_ABOVE)) ?? "")
      : [];
  });
  if (linesAbove.length < 2) return;
  throw refusal(
    "HEADING_NOT_CERTAIN",
    "Nothing was written. Several headings are called so. Put the new lines behind the line above the one that is meant: " +
      '{ "It runs a year.": "It runs a year.\\nSecrecy\\nBoth keep it secret." }.',
    { phrase, linesAbove },
  );
}

interface Replaced {
  /**
   * By phrase, what to show for each place that was reworded. A clause that moves is shown by its
   * own phrase.
   */
  readonly places: Map<string, string[]>;
  /** Places that had the new wording before, by the phrases in it. */
  readonly there: Map<string, string[]>;
  /** Longer numbers that keep theirs. */
  readonly leftInNumbers: string[];
  /** Phrases without a place. */
  readonly missing: string[];
  /** Phrases of clauses that moved. */
  readonly moved: string[];
  /** What stood between two of these, and stays alone in the old place. */
  readonly leftBehind: readonly Element[];
  /** Marks of footnotes and comments that may stand at the wrong words now. */
  readonly unsure: ReadonlySet<Element>;
  readonly unclear: UnclearLooks;
  /** What comes between the two halves of a paragraph that is parted. */
  readonly between: ReadonlyMap<Element, readonly string[]>;
}

/**
 * Works in two rounds. First it decides, without touching the text, which phrases are for
 * headings, which clauses move and where marks go; then it rewrites one paragraph after another
 * and puts new lines and moved clauses beside them. The paragraphs are changed in place. An empty
 * object of phrases returns at once with nothing found.
 */
export function replacePhrases(
  paragraphs: readonly Element[],
  phrases: Readonly<Record<string, string>>,
  {
    tracking = null,
    clauses = new Map(),
    subClauses = new Set(),
    isWhole = false,
    isEverywhere = false,
    isForm = false,
    isHeading = () => false,
    named = new Set(),
    inUsualLook = (_, words) => words,
  }: {
    /**
     * Null writes the new words in place of the old ones; otherwise the author and date go with
     * each change.
     */
    tracking?: Tracking | null;
    clauses?: ClauseNumbers;
    /**
     * Numbers such as "5.2" that the text has, so that numberAround lets "clause 5" be reworded
     * within "clause 5.2".
     */
    subClauses?: ReadonlySet<string>;
    /** Leaves "Ann" in "Anna". */
    isWhole?: boolean;
    /** Leaves no line that has the same words as one that goes with its clause. */
    isEverywhere?: boolean;
    /** Leaves the names of its `{{places}}`, which are made of its own words. */
    isForm?: boolean;
    /** For Word itself, by its style or level. */
    isHeading?: (paragraph: Element) => boolean;
    /** Tables and pictures that are to move with the line beside them. */
    named?: ReadonlySet<Element>;
    /**
     * Gets the new words with the paragraph that they are for, and returns them as they should be
     * written there.
     */
    inUsualLook?: (paragraph: Element, words: string) => string;
  } = {},
): Replaced {
  const changes = new Map(Object.entries(phrases));
  // The first alternative that fits is taken, so "clause 5.1" has to stand before "clause 5" in
  // the pattern.
  const longestFirst = [...changes.keys()].sort((one, other) => other.length - one.length);
  const unsure = new Set<Element>();
  // Without phrases the pattern would be empty and fit at each position.
  if (!longestFirst.length)
    return {
      ...{ places: new Map(), there: new Map(), leftInNumbers: [], missing: [] },
      ...{ moved: [], leftBehind: [], unsure, unclear: new Map(), between: new Map() },
    };
  // A vowel sign or accent belongs to the letter before it.
  const outsideNames = isForm ? OUTSIDE_NAMES : "";
  const anyPhrase = longestFirst.map(phrasePattern).join("|");
  // The one group holds accents that follow the phrase, and the functions below read it as the
  // second item of a match. A further capturing group within phrasePattern would shift it.
  const pattern = new RegExp(`(?:${anyPhrase})${outsideNames}(\\p{M}*)`, "gu");
  // The pattern also fits words that differ slightly from the phrase as it was given. This leads
  // from what was found back to the phrase that `changes` knows.
  const asSeen = new Map(longestFirst.map((phrase) => [asRead(phrase), phrase]));
  const places = new Map<string, string[]>();
  const there = new Map<string, string[]>();
  const leftInNumbers = new Set<string>();
  // A new article above "Term" belongs to that heading, not to each sentence that has the word. So does a move, and a "#".
  const texts = new Set(paragraphs.filter(({ nodeName }) => nodeName === "w:p").map(textOfParagraph));
  const titles = new Set(paragraphs.filter(isHeading).map(textOfParagraph));
  const linesFor = (phrase: string) => changes.get(phrase)?.split("\n") ?? [];
  // Such a phrase must be the whole text of a paragraph somewhere. { "Term": "Secrecy\nTerm" }
  // adds a line and repeats the phrase, so it is for the heading "Term" and leaves the word alone
  // within sentences.
  const isForHeading = (phrase: string) => {
    const lines = linesFor(phrase);
    const isAdding =
      lines.length > 1 && (titles.has(phrase) || lines.some((line) => isSameLine(line, phrase)));
    return (lines.some(hasHeading) || isAdding) && texts.has(phrase);
  };
  // What a heading is called is often a defined term too, and a new clause above it doesn't belong in the table of these.
  const isInTable = (paragraph: Element) => nearest(paragraph, ["tbl"]) !== null;
  const outside = new Set(
    paragraphs.filter((one) => one.nodeName === "w:p" && !isInTable(one)).map(textOfParagraph),
  );
  // The new lines end with the phrase itself, as in "Secrecy\nTerm" for "Term": it is text put in
  // above a line that stays.
  const isAddingAbove = (phrase: string) =>
    linesFor(phrase).length > 1 && isSameLine(linesFor(phrase).at(-1) ?? "", phrase);
  const belowNew = new Set(
    isEverywhere ? [] : longestFirst.filter((phrase) => outside.has(phrase) && isAddingAbove(phrase)),
  );
  // Refused here, before a paragraph has been touched.
  for (const phrase of belowNew) refuseSeveralHeadings(phrase, paragraphs, isHeading);
  const { moving, staying } = clausesThatMove(paragraphs, changes, { named, clauses, isEverywhere });
  // Notes what stands between the clauses while they are still in their old places. The function
  // it returns is called at the very end.
  const leftBetween = watchBetween(moving);
  const headings = new Set([...longestFirst.filter(isForHeading), ...moving.values()]);
  // Tries the letters without their accents first, then the way they read. What fits neither is
  // returned as found, and then has no wording in `changes`.
  const phraseOf = ([found, marks = ""]: RegExpMatchArray) => {
    const letters = found.slice(0, found.length - marks.length);
    return changes.has(letters) ? letters : (asSeen.get(asRead(letters)) ?? letters);
  };
  // With { "Lee": "Ann Lee" }, the "Lee" in "Ann Lee" is done already. Without this test a second
  // run would make it "Ann Ann Lee".
  const isThere = (match: RegExpMatchArray) => {
    const { 0: found, index: start = 0, input = "" } = match;
    return isInNewWording(input, { start, end: start + found.length }, changes.get(phraseOf(match)) ?? "");
  };
  // May be asked several times for the same match, since it counts nothing. An accent behind the
  // phrase is kept if the new wording ends in the same word, and dropped with the word that it
  // belonged to otherwise.
  const wordingFor = withGapsBetween(pattern, (match) => {
    if (isThere(match)) return match[0];
    const phrase = phraseOf(match);
    const found = match[0].slice(0, match[0].length - (match[1] ?? "").length);
    const fresh = withLettersAsFound(changes.get(phrase) ?? phrase, phrase, found);
    const wording = lastWordOf(fresh) === lastWordOf(phrase) ? fresh + (match[1] ?? "") : fresh;
    return match[0].search(SIGNS_OF_ORDER) < 0 ? wording : withNumbersInOrder(wording, match.input);
  });
  const isPartOfWord = ({ 0: found, index = 0, input = "" }: RegExpMatchArray) =>
    isWithinWord(input, index) || isWithinWord(input, index + found.length);
  // Three reasons to leave a match: it is within a longer word and --words is set, it is meant for
  // a heading but stands in a sentence, or it belongs above a heading and this is a table.
  const isLeft = (match: RegExpMatchArray, paragraph: Element) =>
    (isWhole && isPartOfWord(match)) ||
    (headings.has(phraseOf(match)) && match.input?.trim() !== match[0]) ||
    (belowNew.has(phraseOf(match)) && isInTable(paragraph));
  // Counts the place as well as giving the words, so it must run once for each match. The trial in
  // editsIn asks wordingFor instead.
  const replacementOf = (match: RegExpMatchArray, paragraph: Element) => {
    const { 0: found, index = 0, input = "" } = match;
    const phrase = phraseOf(match);
    if (isLeft(match, paragraph)) return found;
    const number = numberAround(match, subClauses);
    if (number) {
      leftInNumbers.add(number);
      return found;
    }
    if (!isThere(match)) refuseRowInCell(paragraph, phrase, wordingFor(match));
    const place = placeOf(input, index, index + found.length);
    // Shows the row with its former texts, since cells beside this one may have been reworded
    // already. `asBefore` is filled further down, before the first paragraph is rewritten.
    const shown = placeInRow(paragraph, place, (one) => asBefore.get(one) ?? textOfParagraph(one));
    const those = isThere(match) ? there : places;
    those.set(phrase, [...(those.get(phrase) ?? []), shown]);
    return wordingFor(match);
  };
  const moved = new Map<Element, string>();
  const unclear: UnclearLooks = new Map();
  const between = new Map<Element, readonly string[]>();
  const bookmarks = placesIn([...new Set(paragraphs.flatMap(({ ownerDocument }) => ownerDocument ?? []))]);
  const hasTabs = longestFirst.some((phrase) => phrase.includes("\t"));
  // Taken before the tabs are opened, and the measure of change for each paragraph below.
  const asBefore = new Map(paragraphs.map((paragraph) => [paragraph, textOfParagraph(paragraph)]));
  const open = (paragraph: Element) => hasTabs && paragraph.nodeName === "w:p" && openTabs(paragraph);
  // Clauses that may move are left closed for now; they are opened when their turn comes, if they
  // haven't moved by then.
  for (const one of paragraphs) if (!moving.has(one)) open(one);
  // A trial run that tells moveMarks what will change. Its conditions repeat those of
  // replacementOf, and a new reason to leave a match has to go into isLeft or into both.
  const editsIn = (paragraph: Element): Edit[] =>
    [...(staying.has(paragraph) ? [] : linesOfParagraph(paragraph).matchAll(pattern))]
      .map((match) => ({ match, fresh: wordingFor(match) }))
      .filter(
        ({ match, fresh }) =>
          fresh !== match[0] && !isLeft(match, paragraph) && !numberAround(match, subClauses),
      )
      .map(({ match, fresh }) => ({ at: match.index, old: match[0], fresh }));
  const marksThatMove = moveMarks(paragraphs, editsIn, { moving, unsure, tracking });
  // Staying clauses are in neither group, so they keep their words.
  const others = paragraphs.filter((one) => !moving.has(one) && !staying.has(one));
  const showing = new Set(others.filter((one) => one.nodeName === "w:p" && showsWords(one)));
  // What shows the words of another comes behind that. Those that may move come last, when it is known whether they do.
  for (const paragraph of [...others.filter((one) => !showing.has(one)), ...showing, ...moving.keys()]) {
    // An earlier paragraph may have taken this clause to its new place, with its words already
    // settled.
    if (moved.has(paragraph)) continue;
    const isOfWord = paragraph.nodeName === "w:p";
    let [above, below]: [readonly string[], readonly string[]] = [[], []];
    // Runs for each match while the paragraph is rewritten, and returns the words that stay in it.
    // Further lines of the wording go into `above`, `below` and `between`, to be put in
    // afterwards.
    const wordsFor = (match: RegExpMatchArray) => {
      const plain = replacementOf(match, paragraph);
      fields?.reword(match, wordingFor(match));
      // If a mark moves with the wording, the prepared version with its mark is used.
      // replacementOf has run all the same, so the place is counted.
      const words = marksThatMove.wordingAt(paragraph, match.index ?? 0) ?? plain;
      const parted = partLines(paragraph, match, words, clauses.has(paragraph) || isHeading(paragraph));
      if (parted.above.length) above = withLinesThatMove(parted.above, moving.values());
      if (parted.below.length) below = withLinesThatMove(parted.below, moving.values());
      if (parted.between) between.set(paragraph, parted.between);
      return parted.words;
    };
    const before = asBefore.get(paragraph) ?? "";
    open(paragraph);
    // The three watchers look at the paragraph before it changes. `beside` is told which texts
    // belong to fields, and is released before `fields`.
    const fields = isOfWord ? watchFields(paragraph, bookmarks) : null;
    const marks = isDrawn(paragraph) ? null : tracking;
    const beside = isOfWord ? watchMarks(paragraph, fields?.texts ?? [], unsure) : null;
    const closeLines = isOfWord && elementsIn(paragraph, "br").length ? watchLines(paragraph) : null;
    // Says how old and new words are compared, so that a change touches just what differs and
    // keeps the look of the rest. Word's paragraphs add a layer for numbers that are counted.
    const plain = partAtLooks(paragraph, beside?.changesOf ?? plainChanges, (words) =>
      inUsualLook(paragraph, words),
    );
    const changesOf = isOfWord ? keepCounted(paragraph, plain) : plain;
    if (marks) trackInParagraph(paragraph, pattern, wordsFor, marks, changesOf);
    else replaceInParagraph(paragraph, pattern, wordsFor, changesOf);
    beside?.release(marks);
    fields?.release(marks);
    // Tidies gaps and empty lines only after a real change, so blanks in untouched paragraphs stay
    // as they were.
    if (textOfParagraph(paragraph) !== before) {
      closeGaps(paragraph, before, changes.values(), marks);
      closeLines?.(marks);
    }
    if (isOfWord && textOfParagraph(paragraph) !== before) closeTabs(paragraph);
    // What is new within a list of Word's looks like its other entries.
    const isEnd = below.length > 0 && clauses.has(paragraph) && isLastInList(paragraph, clauses);
    // Within a list the looks are known, so what addBelow and addAbove note goes into a Map that
    // nobody reads. Behind the last clause they are reported.
    const looks = clauses.has(paragraph) && !isEnd ? new Map() : unclear;
    const toSign = isEnd ? linesToSign(below, paragraph, clauses) : null;
    for (const added of [
      ...(below.length ? addBelow(paragraph, below, marks, looks) : []),
      ...(above.length ? addAbove(paragraph, above, marks, looks) : []),
    ]) {
      // An added line may be a clause that stands elsewhere. That clause is then moved to the new
      // line with its own looks and numbering, once at most, as `moved` is asked first.
      const clause = clauseFor(added, moving, marks);
      const phrase = clause && moving.get(clause);
      const told = clause ? undefined : toSign?.get(added[0]);
      if (told) unclear.set(added[0], told);
      if (told === NO_CLAUSE) leaveUncounted(added[1], isHeading(added[1]));
      if (!phrase || moved.has(clause)) continue;
      moveClause(clause, added[1], clauses.has(clause), marks);
      // Its new wording may have marked some words, and says the same.
      const [line, words] = [added[0].trim(), textOfParagraph(clause).trim()];
      // If the two differ only by signs for looks, the whole text of the clause is exchanged for
      // the line with its signs, which are turned into looks later.
      if (line !== words && line.replace(SIGNS, "") === words)
        replaceInParagraph(clause, /\S.*\S/gsu, () => line);
      unclear.delete(added[0]);
      moved.set(clause, phrase);
      // Counts the moved clause as found, so that its phrase isn't reported as missing.
      places.set(phrase, [placeOf(phrase, 0, phrase.length)]);
    }
    const left = textOfParagraph(paragraph);
    // Blanks in a letter may be a line to write on.
    const isEmptied = !left || (clauses.has(paragraph) && !left.trim()) || isNumberLeft(paragraph, before);
    // Takes out a paragraph that lost its last words here. One that was blank before stays, as it
    // may be there for its space.
    if (isOfWord && before.trim() && left !== before && isEmptied)
      removeEmptied(paragraph, clauses.has(paragraph), marks);
  }
  // Waits until the moves are done too, since a mark may go from one paragraph to another.
  marksThatMove.release();
  for (const text of new Set([...moved.keys()].map(({ ownerDocument }) => ownerDocument)))
    if (text) mendBookmarks(text);
  // A phrase that was met only within longer numbers is in neither map, so it is both missing and
  // shown through `leftInNumbers`.
  const missing = longestFirst.filter((phrase) => !places.has(phrase) && !there.has(phrase));
  return {
    ...{ places, there, leftInNumbers: [...leftInNumbers], missing, unsure },
    ...{ moved: [...moved.values()], leftBehind: leftBetween(), unclear, between },
  };
}
