/*
 * Fills the places of an Office file with the values of a JSON file, or, called without data, only
 * lists what can be filled. Merge fields, content controls and the empty cells of a form are first
 * opened in the parsed parts, so that all of them read as `{{name}}` and fillPlaces can fill them
 * alike. A single record is filled into the parts themselves, after rows and paragraphs of lists
 * have been repeated; a list of records goes through fillForEach, which fills one copy of the body
 * for each. All changes stay in memory until writeOutput, so a refusal thrown before it leaves no
 * output behind.
 */
import { readFile } from "node:fs/promises";
import type { Document, Element } from "@xmldom/xmldom";
import * as z from "zod";
import { distinct, escapeRegExp, listOf, recordOf } from "../../../shared/values/index.ts";
import { changeProperties, propertiesOf } from "../file-properties.ts";
import { lengthsOf } from "../lengths-of-answers.ts";
import {
  checked,
  officeCommand,
  readJson,
  refusal,
  shownNumbersQuoted,
  writeOutput,
} from "../office-call.ts";
import {
  elementLike,
  elementsIn,
  extensionOfDocument,
  OfficePackage,
  PACKAGE_EXTENSIONS,
  remove,
  TEMPLATES,
} from "../office-package.ts";
import { dropPreview } from "../package-links.ts";
import { cellsOfWorkbook, forgetResults } from "../sheets/formula-cells.ts";
import { keepLastFigures } from "../sheets/last-figures.ts";
import { writeAsTyped } from "../sheets/texts-of-cells.ts";
import { settleLines } from "../slides/lines-of-slides.ts";
import { NewFormulas } from "../word/new-formulas.ts";
import { partPicturesIn, putPictures } from "../word/new-pictures.ts";
import { dropUnmarkedNotes } from "../word/notes.ts";
import { OTHERS_JOINT } from "../word/other-numbers.ts";
import { type ToCheck, watchReferences } from "../word/references.ts";
import { watchRoomBelowFigures } from "../word/room-below-figures.ts";
import { placesToCheck } from "./changed-places.ts";
import { type Choices, decide, describeChoice, placesOf } from "./choices.ts";
import { fitColumns } from "./columns-of-lists.ts";
import { openContentControls } from "./content-controls.ts";
import { type OpenedForm, openEmptyCells } from "./empty-cells.ts";
import { leaveOutEmptyLines, takeRoomToSign } from "./empty-lines.ts";
import { withPlacesForLines } from "./lines-in-phrases.ts";
import { openMergeFields } from "./merge-fields.ts";
import { keepNumbersWhole, usualSizesIn } from "./narrow-cells.ts";
import { partAtEmptyLines, stylesIn } from "./new-paragraphs.ts";
import { writeNumbersAsRead } from "./numbers-as-read.ts";
import { numbersWithBlanks } from "./numbers-turned.ts";
import { countPagesOfLetters } from "./page-counts.ts";
import { nearest, paragraphsIn, replaceInParagraph, textOfParagraph, textPartsOf } from "./paragraphs.ts";
import { OUTSIDE_NAMES, writeAsGiven } from "./phrases.ts";
import { withPrintedWords } from "./printed-lines.ts";
import { repeatBody } from "./records.ts";
import { changesSchema, notFound, replacePhrases } from "./replace-text.ts";
import { closeBoxes, linesWithBoxes, openBoxes } from "./tick-boxes.ts";
import { directionSet, isPlaceAlone, keepAmountsOfRemarks, keepNumbers, turnAnswers } from "./turned-text.ts";
import { takeOtherLines } from "./typed-lines.ts";
import { typedPlacesIn, typedPlacesOf } from "./typed-places.ts";

/**
 * The lazy name leaves the spaces at both ends out, so `{{ a b }}` gives "a b". The pattern is
 * shared and has the g flag: matchAll starts at its lastIndex, so calling test or exec on it could
 * make a later search skip places.
 */
const PLACE = /\{\{\s*([^{}]+?)\s*\}\}/g;

type Values = Readonly<Record<string, unknown>>;
const valuesSchema = z.record(z.string(), z.unknown());

/**
 * Fills each `{{name}}` of a Word, Excel or PowerPoint file, and Word's own merge fields and content controls, or else
 * the empty cells of a Word file. A list of records gives one Word file in which the text stands once for each. Writes
 * nothing while a place has no value.
 */
export const fillTemplate = officeCommand(["TEMPLATE", "TEMPLATE DATA.json OUTPUT"], async (call) => {
  const source = call.input(...PACKAGE_EXTENSIONS, ...TEMPLATES.keys());
  const extension = extensionOfDocument(source);
  const template = await OfficePackage.open(await readFile(source), source);
  // An empty list fails this schema, so the branch for many records has at least one to write.
  const dataSchema = z.union([valuesSchema, z.array(valuesSchema).min(1)]);
  // Only a workbook counts with them.
  const withTexts = template.has("xl/workbook.xml") ? undefined : shownNumbersQuoted;
  // The words of the call are taken in order. With the template alone none is left, data stays
  // null, and the command answers with the list of places.
  const given = call.wordsLeft ? await readJson(call.input(), dataSchema, withTexts) : null;
  // Filled by partPicturesIn and read much later. Word gets the parted data and then the pictures
  // through putPictures; other formats keep the data as given and only name them in
  // picturesShownAsText.
  const pictures: string[] = [];
  const pictured = partPicturesIn(given, pictures) as typeof given;
  const data = extension === ".docx" ? pictured : given;
  const parts = await textPartsOf(template);
  const keys = distinct((Array.isArray(data) ? data : [data ?? {}]).flatMap(Object.keys));
  writeAsGiven(parts.flatMap(paragraphsIn), namesIn(data));
  // Both watchers start before the parts change, and each hands back a function to call once the
  // filling is done. The branch for many records calls neither of the two here; fillForEach
  // watches the references around each copy.
  const renewReferences = await watchReferences(template);
  const keepFiguresApart = await watchRoomBelowFigures(template);
  const { choices, ...fields } = await openMergeFields(template, parts);
  // Asked before openContentControls runs, so places that come only from content controls do not
  // make the template a marked one.
  const isMarked = parts.some((part) => placesIn(part).length > 0);
  openContentControls(parts);
  // A function and not a list, because the parts change: it has to read them again once the empty
  // cells are open.
  const listPlaces = () => parts.flatMap(placesIn).flatMap((name) => placesOf(name, choices));
  let places = listPlaces();
  // Empty cells count only if nothing else gave a place. A list of records is kept out, as
  // fillForEach opens the cells of the body itself.
  const isForm = !places.length && !Array.isArray(data) && extension === ".docx";
  // A form may have fields for some answers, and lines to write on for the rest.
  const isMixed = !data && !isForm && !isMarked && extension === ".docx";
  const form = isForm || isMixed ? openEmptyCells(parts, Object.keys(data ?? {})) : null;
  // Names that appear only once the empty cells are open as well. With data isMixed is false, and
  // the cells stay shut while the file has other places, so these answers need another run on the
  // filled file.
  const placesForSecondRun = isMixed ? distinct(listPlaces()).filter((name) => !places.includes(name)) : [];
  if (isForm) places = listPlaces();
  const formats = [...fields.formats, ...(form?.formats ?? [])];
  const left = [...fields.left, ...(form?.left ?? [])];
  /** A misspelt name, or wording of the template, which only a form has changed here. */
  const unusedIn = (...records: readonly Values[]) => {
    // A key also counts as used if a place reaches into it: "client" is used by `{{client.name}}`,
    // but not by `{{clients}}`.
    const isUsed = (key: string) => places.some((name) => name === key || name.startsWith(`${key}.`));
    const unused = distinct(records.flatMap(Object.keys)).filter((key) => !isUsed(key));
    return places.length > 0 && !isForm && unused.length > 0 && { unused };
  };
  const leftToWord = left.length > 0 && { leftToWord: left };
  // Only reports. The cells and boxes opened for it are changes in memory, and this branch returns
  // without saving them.
  if (!data) {
    openBoxes(parts);
    const boxes = linesWithBoxes(parts);
    const wording = isForm ? typedPlacesIn(parts.flatMap(paragraphsIn)) : [];
    const lines = isForm ? parts.flatMap(paragraphsIn).map(textOfParagraph).filter(hasPlacesAmongWords) : [];
    return {
      places: distinct(places),
      ...(isForm && form?.unclear.size && { mayBePlaces: [...form.unclear] }),
      ...(wording.length && { wording }),
      ...(lines.length && { lines: distinct(lines) }),
      ...(placesForSecondRun.length && { placesForSecondRun }),
      ...(formats.length && { formats }),
      ...(choices.size && { choices: [...choices.values()].map(describeChoice) }),
      ...(boxes.length && { boxes }),
      ...leftToWord,
    };
  }

  const output = call.output(extension);
  await dropPreview(template);
  await fillProperties(template, [data].flat());
  const formulas = new NewFormulas(extension === ".docx");
  if (Array.isArray(data)) {
    const toCheck = await fillForEach(template, data, { hasPlaces: places.length > 0, choices, formulas });
    await partAtEmptyLines(template, parts);
    // The formulas were collected while the places were filled, so they can go into the parts only
    // after fillForEach.
    await formulas.put(parts);
    const { inks, picturesToCheck } = await putPictures(template, pictures, { source, cwd: call.cwd });
    for (const ink of inks) takeRoomToSign(ink);
    closeBoxes(parts);
    return {
      ...(await writeOutput(output, await template.save())),
      records: data.length,
      ...lengthsOf(...data),
      ...formulas.leftAsText,
      ...picturesToCheck,
      ...toCheck,
      ...(await numbersWithBlanks(answersOf(data), () => parts.flatMap(paragraphsIn).map(textOfParagraph))),
      ...unusedIn(...data),
      ...leftToWord,
      ...(await propertiesOf(template)),
    };
  }
  const paragraphs = parts.flatMap(paragraphsIn);
  // Read before anything is filled. The search after the filling is held against this list, so
  // wordingLeft has only places that the template itself had, not answers that happen to look like
  // one.
  const typed = isForm ? typedPlacesIn(paragraphs) : [];
  // A form without empty cells may still go on if at least one key matches a typed place in its
  // wording.
  if (!places.length && !(isForm && keys.some((key) => typedPlacesOf(key, paragraphs).length)))
    throw refusal("NO_PLACES", "The template has no {{name}} to fill. Use replace_text on its wording.");
  // Has to come before fillPlaces: a cell is known as a number's place only while its whole text
  // is the mark.
  if (extension === ".xlsx") await fillNumberCells(template, data);
  // The copies carry numbered names such as `{{items.0.name}}`, which valueAt resolves later. They
  // are new elements, so the paragraphs are collected afresh below instead of reusing the list
  // from above.
  const lists = extension === ".xlsx" ? [] : parts.flatMap((part) => repeatForLists(part, data));
  openBoxes(parts);
  // Wording is replaced while the cells still hold their marks, so a phrase cannot match inside an
  // answer that fillPlaces writes.
  const replaced = isForm
    ? replaceWording(parts.flatMap(paragraphsIn), data, { cells: places, name: "The data", form, formulas })
    : [];
  const styles = await stylesIn(template);
  // Collected while the marks still show which elements are to be filled. The same elements are
  // read again after the filling, so writeAsTyped gets the finished texts.
  const cells = parts.flatMap(paragraphsIn).filter((one) => one.localName !== "p" && placesIn(one).length);
  const filled = await fillPlaces(template, parts.flatMap(paragraphsIn), data, {
    choices,
    form,
    lists,
    styles,
    formulas,
  });
  await partAtEmptyLines(template, parts);
  settleLines(parts.flatMap(paragraphsIn));
  await formulas.put(parts);
  const shown = extension === ".docx" ? pictures : [];
  const { inks, picturesToCheck } = await putPictures(template, shown, { source, cwd: call.cwd });
  for (const ink of inks) takeRoomToSign(ink);
  const toCheck = await renewReferences();
  const unclear = await numbersWithBlanks(answersOf(data), () =>
    parts.flatMap(paragraphsIn).map(textOfParagraph),
  );
  closeBoxes(parts);
  const wordingLeft = typedPlacesIn(parts.flatMap(paragraphsIn)).filter((place) => typed.includes(place));
  await dropUnmarkedNotes(template);
  await keepAmountsOfRemarks(template, cells);
  await writeAsTyped(template, cells.map(textOfParagraph));
  await keepFiguresApart();
  if (extension === ".xlsx") await keepLastFigures(template, source);
  return {
    ...(await writeOutput(output, await template.save())),
    filled,
    ...lengthsOf(data),
    ...toldOf(replaced),
    ...(wordingLeft.length > 0 && { wordingLeft }),
    ...(extension !== ".docx" && pictures.length > 0 && { picturesShownAsText: pictures }),
    ...formulas.leftAsText,
    ...picturesToCheck,
    ...toCheck,
    ...unclear,
    ...unusedIn(data),
    ...leftToWord,
    ...(await propertiesOf(template)),
  };
});

/** Where nothing is to stand, the line stays for somebody's pen. */
function answersIn(data: Values, { lines, printed, lists }: OpenedForm): Values {
  // A missing or empty answer passes. With the list Choose, New, Old the answer "Old" passes too,
  // while "Used" is refused.
  for (const [name, list] of lists)
    if (data[name] && !list.includes(String(data[name])))
      throw refusal("NOT_IN_LIST", `Nothing was written. The form has a list of answers for "${name}".`, {
        list,
      });
  // Works on a copy, because fillPlaces still looks at the given record: there "" marks a place
  // left for the pen, while the copy already has the line of the form in it.
  const answers = { ...data };
  const unclear: Record<string, string> = {};
  for (const [name, line] of lines) {
    if (data[name] === "") answers[name] = line;
    else if (printed.has(name) && data[name] !== undefined) {
      const answer = withPrintedWords(line, String(data[name]));
      // null means that the answer lacks printed words of the line. Such lines are gathered, so
      // that one refusal names them all.
      if (answer === null) unclear[name] = line;
      else answers[name] = answer;
    }
  }
  if (Object.keys(unclear).length)
    throw refusal(
      "PRINTED_WORDS",
      "Nothing was written. These lines have printed words that stay. Write each answer as the whole line, with all of them. To have other words there, name the line itself in place of its label.",
      { lines: unclear },
    );
  return answers;
}

interface Filling {
  readonly choices: Choices;
  readonly form: OpenedForm | null;
  /** The tables of Word whose rows come from a list. */
  readonly lists: readonly Element[];
  readonly styles: Document | null;
  readonly formulas: NewFormulas;
  /**
   * Follows the message about missing values to name the record, as in " This is record 2.", and
   * so brings its own leading space.
   */
  readonly which?: string;
}

/**
 * Replaces the marks in the given paragraphs and answers how many it replaced, repeats included.
 * Names without a value are gathered and refused at the end, so that one message has them all. By
 * then the paragraphs are already changed, so a caller must not save after this throws.
 */
async function fillPlaces(
  file: OfficePackage,
  paragraphs: readonly Element[],
  given: Values,
  { choices, form, lists, styles, formulas, which = "" }: Filling,
): Promise<number> {
  const data = form ? answersIn(given, form) : given;
  const missing = new Set<string>();
  let filled = 0;
  const changed: Element[] = [];
  // Choices come first and look up their own names through this same function. Of plain values, 0
  // and false are written as "0" and "false"; null, a list, an object or an absent key counts as
  // missing. A name may be looked up several times, which the set absorbs.
  const textFor = (name: string): string => {
    const choice = choices.get(name);
    if (choice) return decide(choice, textFor);
    const value = valueAt(data, name);
    if (["string", "number", "boolean"].includes(typeof value)) return String(value);
    missing.add(name);
    return "";
  };
  // Compares the text with its marks and the text with its answers, so it has to run before the
  // marks go. A form skips this, since its empty lines are to be written on.
  if (!form)
    leaveOutEmptyLines(paragraphs, (text) => text.replace(PLACE, (_, name: string) => textFor(name)));
  const withPlaces = paragraphs.filter((one) => one.localName === "p" && placesIn(one).length);
  // Must be read while the marks still stand. After the filling it tells which paragraphs owe
  // their text to an answer.
  const alone = withPlaces.filter((one) => isPlaceAlone(textOfParagraph(one).replace(PLACE, "")));
  writeNumbersAsRead(withPlaces, styles);
  for (const paragraph of paragraphs) {
    const before = filled;
    replaceInParagraph(paragraph, PLACE, ({ 0: place, 1: name = "", input }) => {
      filled += 1;
      // An empty answer goes in without gaps and without a search for formulas; in a form textFor
      // then gives the line to write on.
      if (given[name] === "") return textFor(name);
      // Only where the mark is all the text that was searched may the answer take over the other
      // lines known for this name.
      if (place === input) takeOtherLines(paragraph, form?.lines.get(name));
      const [gap, gapBehind] = form?.gaps.get(name) ?? ["", ""];
      return gap + formulas.partFrom(textFor(name)) + gapBehind;
    });
    if (filled > before && paragraph.localName === "p") changed.push(paragraph);
  }
  for (const table of lists) fitColumns(table, styles);
  // Paragraphs that passed as a place alone without their marks and no longer do with the answer
  // in them. One whose answer was empty is not among them.
  const answers = new Set(alone.filter((one) => !isPlaceAlone(textOfParagraph(one))));
  const fromRight = new Set(await turnAnswers(file, paragraphs, { answers, styles }));
  const sizeOf = usualSizesIn(styles);
  for (const paragraph of changed) {
    // What turnAnswers has already turned is left out here, while the fit of long numbers is
    // looked at in each changed paragraph.
    if (!fromRight.has(paragraph)) keepNumbers(paragraph, directionSet(paragraph, styles), styles);
    keepNumbersWhole(paragraph, sizeOf);
  }
  if (missing.size)
    throw refusal(
      "MISSING_VALUES",
      `Nothing was written. Give "" for a place that is to stay empty.${which}`,
      {
        missing: [...missing],
      },
    );
  return filled;
}

const textOfRun = (run: Element) =>
  elementsIn(run, "t")
    .map((piece) => piece.textContent)
    .join("")
    .trim();

/**
 * Grey is a middle brightness with nearly equal parts: "808080" gives 128 three times and passes,
 * "FF0000" fails with a least part of 0, and "FFFFFF" is too bright with 255.
 */
function isGrey(colour: string): boolean {
  const parts = (colour.match(/^[\da-f]{6}$/i)?.[0].match(/../g) ?? []).map((pair) =>
    Number.parseInt(pair, 16),
  );
  const [least, most] = [Math.min(...parts), Math.max(...parts)];
  // The length has to be asked: without six hex digits, as with "auto", the list is empty, least
  // is Infinity and most is -Infinity, and the three comparisons alone would all hold.
  return parts.length > 0 && least >= 0x60 && most < 0xf0 && most - least < 0x10;
}

/** Such as "please enter", which is no answer yet. */
const greyRuns = (paragraph: Element) =>
  elementsIn(paragraph, "r").filter((run) =>
    elementsIn(run, "color").some((colour) => isGrey(colour.getAttribute("w:val") ?? "")),
  );

type Replaced = readonly (readonly [phrase: string, places: readonly string[]])[];

const toldOf = (replaced: Replaced) =>
  replaced.length > 0 && { replaced: { phrases: replaced.length, ...placesToCheck(replaced, 1) } };

interface WordingOfForm extends Pick<Filling, "form" | "formulas"> {
  /**
   * Keys with these names are left to fillPlaces; the others are sought in the wording.
   */
  readonly cells: readonly string[];
  readonly name: string;
}

/**
 * In a form, all that names no cell is a typed place, with its marks or without, or else a phrase of the other wording. Answers
 * where these stood.
 */
function replaceWording(
  paragraphs: readonly Element[],
  record: Values,
  { cells, name, form, formulas }: WordingOfForm,
): Replaced {
  const phrases = Object.fromEntries(
    Object.entries(record)
      .filter(([key]) => !cells.includes(key))
      .flatMap(([key, value]) => {
        const typed = typedPlacesOf(key, paragraphs);
        // One key may match several typed places, and each gets the same value. A key that matches
        // none is taken as a phrase just as it stands.
        return (typed.length ? typed : [key]).map((phrase) => [phrase, value]);
      }),
  );
  // Without cells it goes on even with no phrase, so that changesSchema judges the empty record.
  if (!Object.keys(phrases).length && cells.length) return [];
  // Found before eachByItself and replacePhrases change the text, since a run is known as a hint
  // only by its old words. The colour goes after the replacement, so that the answer does not stay
  // grey.
  const hints = paragraphs.flatMap(greyRuns).filter((run) => Object.hasOwn(phrases, textOfRun(run)));
  const given = checked(eachByItself(phrases, paragraphs), changesSchema, name);
  const changes = formulas.partFromAll(
    withPlacesForLines(given, paragraphs, form?.lines ?? new Map(), record),
  );
  const { missing, places } = replacePhrases(paragraphs, changes, { isForm: true });
  for (const hint of hints) remove(...elementsIn(hint, "color"));
  if (missing.length) throw notFound(missing);
  return [...places];
}

/** Of a place that stands several times, such as "[Text]" below each heading, a list has the values in their order. */
function eachByItself(phrases: Values, paragraphs: readonly Element[]): Values {
  // Makes each occurrence a phrase of its own. With ["A", "B"] for "[Text]", the paragraphs get
  // "[Text]#1#" and "[Text]#2#", and the record gives "A" to the first and "B" to the second. The
  // closing # keeps number 1 from matching the start of number 10.
  const parted = Object.entries(phrases).flatMap(([phrase, value]) => {
    if (!Array.isArray(value)) return [[phrase, value]];
    const places: string[] = [];
    for (const paragraph of paragraphs)
      replaceInParagraph(paragraph, new RegExp(escapeRegExp(phrase) + OUTSIDE_NAMES, "gu"), () => {
        places.push(`${phrase}#${places.length + 1}#`);
        return places.at(-1) ?? "";
      });
    if (places.length !== value.length)
      throw refusal(
        "OTHER_COUNT",
        `Nothing was written. "${phrase}" stands ${places.length} times, and its list has ${value.length} values.`,
      );
    return places.map((place, index) => [place, value[index]]);
  });
  return Object.fromEntries(parted);
}

/**
 * Without places in the template, each record names empty cells by their labels, and the phrases that it replaces. Where
 * none names a cell, all of them stay empty.
 */
async function fillForEach(
  template: OfficePackage,
  records: readonly Values[],
  { hasPlaces, choices, formulas }: { hasPlaces: boolean } & Pick<Filling, "choices" | "formulas">,
): Promise<ToCheck> {
  const main = "word/document.xml";
  const others = (await textPartsOf(template)).filter((part) => !elementsIn(part, "body").length);
  if (!template.has(main) || others.some((part) => placesIn(part).length))
    throw refusal(
      "ONE_FILE_EACH",
      "Only the text of a Word file can stand in one file for each record, not a header, a slide or a sheet. Fill the template once for each record.",
    );
  const text = await template.part(main);
  // Opened once in the body before it is repeated, so that each copy already has the same marks.
  const form = hasPlaces ? null : openEmptyCells([text], records.flatMap(Object.keys));
  openBoxes([text]);
  const cells = hasPlaces ? [] : placesIn(text);
  const namesCell = records.some((record) => cells.some((name) => Object.hasOwn(record, name)));
  // As soon as one record names a cell, nothing is filled in for the others: each record then
  // needs a value for each cell, or fillPlaces refuses it.
  const empty = namesCell ? {} : Object.fromEntries(cells.map((name) => [name, ""]));
  const styles = await stylesIn(template);
  // Asked before the body is repeated, so it counts the sections of the template and not those of
  // its copies.
  const isOneSection = elementsIn(text, "sectPr").length === 1;
  const [numbers, references] = [new Map<string, string>(), new Map<string, string>()];
  const replaced = new Map<string, readonly string[]>();
  const [lines, otherNumbers, numberedLines] = [new Set<string>(), new Set<string>(), new Set<string>()];
  await repeatBody(template, records.length, async (copy, index) => {
    // A new watch for each copy, so that what it tells comes from this record alone. The maps and
    // sets outside gather it over all records and keep a repeated line once.
    const renewReferences = await watchReferences(template);
    const record = records[index] ?? {};
    const which = ` This is record ${index + 1}.`;
    const lists = hasPlaces ? repeatForLists(copy, record) : [];
    if (!hasPlaces) {
      const wording = { cells, name: `Record ${index + 1}`, form, formulas };
      for (const [phrase, places] of replaceWording(paragraphsIn(copy), record, wording))
        replaced.set(phrase, [...(replaced.get(phrase) ?? []), ...places]);
    }
    await fillPlaces(
      template,
      paragraphsIn(copy),
      { ...empty, ...record },
      { choices, form, lists, styles, formulas, which },
    );
    const toCheck = await renewReferences();
    for (const [was, now] of Object.entries({ ...toCheck.numbersChanged, ...toCheck.numbersToRenew }))
      numbers.set(was, now);
    for (const [place, now] of Object.entries(toCheck.referencesToCheck ?? {})) references.set(place, now);
    const { linesToCheck = [], newLinesToCheck = [], shortLinesToCheck = [], phrasesToCheck = [] } = toCheck;
    for (const line of [...linesToCheck, ...newLinesToCheck, ...shortLinesToCheck, ...phrasesToCheck])
      lines.add(line);
    for (const phrase of toCheck.otherNumbers?.split(OTHERS_JOINT) ?? []) otherNumbers.add(phrase);
    if (toCheck.numberedLines) numberedLines.add(toCheck.numberedLines);
  });
  if (isOneSection) await countPagesOfLetters(template, text);
  return {
    ...toldOf([...replaced]),
    ...(lines.size + otherNumbers.size > 0 && { numbersChanged: Object.fromEntries(numbers) }),
    ...(numberedLines.size > 0 && { numberedLines: [...numberedLines].join("\n") }),
    ...(lines.size > 0 && { linesToCheck: [...lines] }),
    ...(otherNumbers.size > 0 && { otherNumbers: [...otherNumbers].join(OTHERS_JOINT) }),
    ...(references.size > 0 && { referencesToCheck: Object.fromEntries(references) }),
  };
}

/**
 * Reads paragraph by paragraph, so a mark has to begin and end in the same one. Repeats stay in
 * the list, which is why callers use distinct where they tell the names.
 */
const placesIn = (parent: Document | Element) =>
  paragraphsIn(parent).flatMap((paragraph) =>
    [...textOfParagraph(paragraph).matchAll(PLACE)].map(([, name = ""]) => name),
  );

/** Whether "年级" is the class before that word or behind it, only its whole line tells. */
const hasPlacesAmongWords = (text: string) =>
  [...text.matchAll(PLACE)].length > 1 &&
  /\p{L}/u.test(text.replace(PLACE, "")) &&
  /(?:^|[^\s:：])\s*\{\{/u.test(text);

/**
 * Collects strings at any depth. Object() turns null into an empty object, and a number or boolean
 * has no members, so these give nothing.
 */
const answersOf = (data: unknown): string[] =>
  typeof data === "string" ? [data] : Object.values(Object(data)).flatMap(answersOf);

const namesIn = (data: unknown): string[] => {
  if (Array.isArray(data)) return data.flatMap(namesIn);
  return Object.entries(recordOf(data) ?? {}).flatMap(([name, value]) => [name, ...namesIn(value)]);
};

/**
 * A key that has the whole name wins over the path. For { client: { name: "Ann" } } there is no
 * key "client.name", so the path goes through client to "Ann". Only own members count, so
 * "toString" finds nothing.
 */
function valueAt(data: unknown, name: string): unknown {
  const member = (value: unknown, key: string) =>
    typeof value === "object" && value && Object.hasOwn(value, key) ? Reflect.get(value, key) : undefined;
  return member(data, name) ?? name.split(".").reduce(member, data);
}

/**
 * A table row, or else a paragraph, that names `{{list.member}}` or `{{list}}` stands once for each item. Answers the tables of
 * Word with such a row.
 */
function repeatForLists(part: Document | Element, data: unknown): Element[] {
  // Answers the list's name, or "" which counts as no. A name with a number behind the list, such
  // as "items.0.name", already points to one item and is not repeated again.
  const listNamedBy = (name: string) => {
    const [head = "", next = ""] = name.split(".");
    return Array.isArray(valueAt(data, head)) && !/^\d+$/.test(next) ? head : "";
  };
  const withLists = paragraphsIn(part).filter((paragraph) => placesIn(paragraph).some(listNamedBy));
  // Several paragraphs of one row lead to the same row, and the set keeps it once; otherwise the
  // row would be repeated for each of them.
  const originals = new Set(withLists.map((paragraph) => nearest(paragraph, ["tr"]) ?? paragraph));
  const rows = [...originals].filter(({ nodeName }) => nodeName === "w:tr");
  const tables = distinct(rows.flatMap((row) => nearest(row, ["tbl"]) ?? []));
  for (const original of originals) {
    const list = placesIn(original).map(listNamedBy).find(Boolean) ?? "";
    // An empty list gives -1: no copy is made, and removing the original takes the row away. Three
    // items give copies 0, 1 and 2, of which only 1 loses keepNext.
    const last = listOf(valueAt(data, list)).length - 1;
    for (let index = 0; index <= last; index += 1) {
      const copy = original.cloneNode(true) as Element;
      // A short table stays on one page, and this may be a long one now. Its heading and its sum keep a row beside them.
      if (index > 0 && index < last) remove(...elementsIn(copy, "keepNext"));
      original.parentNode?.insertBefore(copy, original);
      // Only names of the list that was found first are numbered: in the second copy
      // `{{items.name}}` becomes `{{items.1.name}}`, and `{{items}}` becomes `{{items.1}}`.
      for (const paragraph of paragraphsIn(copy))
        replaceInParagraph(paragraph, PLACE, ([, name = ""]) =>
          listNamedBy(name) === list ? `{{${list}.${index}${name.slice(list.length)}}}` : null,
        );
    }
    remove(original);
  }
  return tables;
}

/** What only one of many records says does not name their common file. */
const fillProperties = (file: OfficePackage, records: readonly unknown[]) =>
  changeProperties(file, (text) => {
    const filled = text.replace(PLACE, (_, name: string) => {
      // The set has one member only if the records agree. With the names Ann and Li the place
      // becomes empty, and a missing value does the same without a refusal.
      const [value, ...others] = new Set(records.map((record) => valueAt(record, name)));
      return !others.length && ["string", "number"].includes(typeof value) ? String(value) : "";
    });
    // Separators are trimmed only where a place was filled: "Letter – {{Name}}" with an empty name
    // leaves "Letter", while a title without places stays as it is.
    return filled === text ? text : filled.replace(/^[\s,;:–—-]+|[\s,;:–—-]+$/g, "");
  });

/** A cell that is one place for a number becomes a number, so that formulas count it. */
async function fillNumberCells(workbook: OfficePackage, data: unknown): Promise<void> {
  const [sharedName] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const shared = sharedName ? elementsIn(await workbook.part(sharedName), "si") : [];
  const cells = await cellsOfWorkbook(workbook);
  forgetResults(cells);
  for (const cell of cells) {
    const [[index], [inline]] = [elementsIn(cell, "v"), elementsIn(cell, "is")];
    // With the type "s" the cell has only an index into the shared strings; otherwise its own
    // inline text is read.
    const paragraph = cell.getAttribute("t") === "s" ? shared[Number(index?.textContent)] : inline;
    const text = paragraph ? textOfParagraph(paragraph).trim() : "";
    const [place] = text.matchAll(PLACE);
    const value = place?.[0] === text ? valueAt(data, place[1] ?? "") : null;
    // A number given as a string stays text and is left to fillPlaces.
    if (typeof value !== "number") continue;
    remove(...[index, inline].flatMap((element) => element ?? []));
    // Without the type attribute the value is read as a number; with "s" left on it, 7 would mean
    // the shared string at index 7. The shared string itself stays, as other cells may point to
    // it.
    cell.removeAttribute("t");
    cell.appendChild(elementLike(cell, "v", String(value)));
  }
}
