/* Changes in the user's own presentation: a slide like one that is there, in another place, out, or with other words. */
import { readFile } from "node:fs/promises";
import type { Document, Element } from "@xmldom/xmldom";
import * as z from "zod";
import { distinct } from "../../../shared/values/index.ts";
import { type OfficeCall, readJson, refusal, writeChanged } from "../office-call.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { dropLeftovers } from "../package-links.ts";
import { loadPicture, toldChanges } from "../picture.ts";
import { shortList } from "../short-list.ts";
import { writeNumbersAsNamed } from "../templates/numbers-as-read.ts";
import { numbersWithBlanks } from "../templates/numbers-turned.ts";
import { paragraphsIn, textOfParagraph } from "../templates/paragraphs.ts";
import { writeAsGiven } from "../templates/phrases.ts";
import { notFound, replacePhrases } from "../templates/replace-text.ts";
import { newRowsIn, turnText } from "../templates/turned-text.ts";
import { boxesToCheck } from "./boxes-to-check.ts";
import { copySlide } from "./copied-slide.ts";
import { exchangePicture } from "./exchanged-picture.ts";
import { listSlide, slideNames } from "./form.ts";
import { settleLines } from "./lines-of-slides.ts";
import { writeNotes } from "./notes.ts";
import { orderSlides } from "./order-of-slides.ts";
import { linksTo } from "./parts-of-deck.ts";

/**
 * Counted from 1, as the user sees them.
 */
const slide = z.int().min(1);
/** 0 is the place before all slides. */
const behind = z.int().min(0);
/**
 * For copies and for slides that are there alike. An image left out stays as it is, null takes it
 * out, and a name puts that file in its place. Without `changes` there is an empty record, so the
 * later steps need no case for it.
 */
const contents = {
  changes: z.record(z.string().min(1), z.string()).default({}),
  /** Null takes the picture out. */
  image: z.string().nullable().optional(),
  /** Which of several it takes the place of. */
  picture: slide.optional(),
  notes: z.string().optional(),
};
/** Their numbers are those that the slides have before. */
const changesSchema = z
  .array(
    z.union([
      z.strictObject({ copyOf: slide, behind: behind.optional(), ...contents }),
      z.strictObject({ slide, ...contents }),
      z.strictObject({ move: slide, behind }),
      z.strictObject({ remove: slide }),
    ]),
  )
  .min(1);

const MOST_LISTED = 60;
const SHOWN_LETTERS = 40;

/**
 * Taken from the kind with `copyOf`; the one with `slide` has the same four fields.
 */
type Contents = Pick<
  Extract<z.infer<typeof changesSchema>[number], { copyOf: number }>,
  "changes" | "image" | "picture" | "notes"
>;

/**
 * Settles the places and makes the copies first, then changes words, notes and pictures slide by
 * slide, and only then orders the slides. All of this happens in the opened package, and the file
 * is written at the end by `writeChanged`, so a refusal on the way leaves the presentation as it
 * was.
 */
export async function changeSlides(call: OfficeCall, source: string): Promise<object> {
  const list = call.input();
  const given = await readJson(list, changesSchema);
  // The list of changes is taken before this; a word that is still left names the output. Without
  // one, the changes go into the source itself.
  const output = call.wordsLeft ? call.outputOf(source, ".pptx") : source;
  const former = await readFile(source);
  const file = await OfficePackage.open(former, source);
  const { order, copies, moved, contents } = await placeSlides(file, given);

  // Old texts by paragraph element, not by wording, so equal lines in two places stay apart. This
  // needs `file.part` to give the same document each time, as later steps look up the elements
  // they find there.
  const before = new Map<Element, string>();
  const left = new Map<string, string[]>();
  const notesReplaced: string[] = [];
  // A picture used on several slides is loaded once. Null and a missing image add no name.
  const names = new Set(contents.flatMap(([, { image }]) => image ?? []));
  const pictures = new Map(
    await Promise.all(
      [...names].map(async (image) => [image, await loadPicture(image, list, call.cwd)] as const),
    ),
  );
  // In the order given, so a slide that is named twice gets its second changes on top of the
  // first.
  for (const [name, { changes, image, picture: which, notes }] of contents) {
    await rewordSlide(file, name, { changes, before });
    const oldNotes = notes === undefined ? "" : await writeNotes(file, name, notes);
    // The number is that of the new order. Notes replaced on a copy aren't told, because they were
    // only copied there.
    if (oldNotes && !copies.has(name)) notesReplaced.push(`Slide ${order.indexOf(name) + 1}: ${oldNotes}`);
    // Has to come after words and notes are written, since it compares the copy as it is now with
    // its old texts.
    if (copies.has(name))
      left.set(name, await sameAsBefore(file, name, { before, hasOldPicture: image === undefined }));
    if (image === undefined) continue;
    // Only null and names get this far, and a null picture tells `exchangePicture` to take the old
    // one out.
    const picture = (image && pictures.get(image)) || null;
    await exchangePicture(file, name, { picture, which });
  }
  const linksTakenOut = await orderSlides(file, order, new Set([...moved, ...copies]));
  // After the ordering, since only then are the removed slides out of the deck and what served
  // them alone is left over.
  await dropLeftovers(file);
  // The notes come behind the slide's own paragraphs, so a slide without words is listed by the
  // first line of its notes.
  const titles = await Promise.all(order.map(async (name) => (await textsOn(file, name))[0]));
  const lines = titles.map(
    (title, index) => `${index + 1}: ${title ? textOfParagraph(title).slice(0, SHOWN_LETTERS) : ""}`,
  );
  // Goes through the new order so that the numbers fit the result: a copy behind slide 2 is told
  // as "Slide 3". Copies with nothing left to change are skipped.
  const stillAsCopied = order.flatMap((name, index) => {
    const same = left.get(name) ?? [];
    return same.length > 0 ? [[`Slide ${index + 1}`, same] as const] : [];
  });
  // Compared at the very end, so a paragraph changed twice counts once, and one that got its old
  // words back doesn't count.
  const changed = [...before].filter(([one, old]) => textOfParagraph(one) !== old).map(([one]) => one);
  const rowsWritten = contents.flatMap(([, { changes = {}, notes = "" }]) => [
    ...Object.entries(changes).flatMap(([phrase, text]) => newRowsIn(text, phrase)),
    notes,
  ]);
  return {
    ...(await writeChanged(output, await file.save(), { file: source, content: former })),
    slides: shortList(lines, MOST_LISTED),
    ...(stillAsCopied.length > 0 && { stillAsCopied: Object.fromEntries(stillAsCopied) }),
    ...(notesReplaced.length > 0 && { notesReplaced }),
    ...(linksTakenOut.length > 0 && { linksTakenOut }),
    ...toldChanges([...pictures]),
    ...(await numbersWithBlanks(rowsWritten, () => [...before.keys()].map(textOfParagraph))),
    ...(await boxesToCheck(file, changed, before)),
  };
}

interface Placed {
  /** The names of their parts. */
  readonly order: readonly string[];
  /**
   * All of them stand in `order`, since a copy has no number from before by which it could be
   * removed.
   */
  readonly copies: ReadonlySet<string>;
  /**
   * Also holds a slide whose move leads back to its old place.
   */
  readonly moved: ReadonlySet<string>;
  readonly contents: readonly (readonly [name: string, Contents])[];
}

/**
 * Turns the list of changes into one order. With slides a, b, c, d, a copy of a behind 3 and a
 * move of 3 behind 1 give a, c, b, copy, d: place 3 keeps what was put behind it, though c has
 * left.
 */
async function placeSlides(file: OfficePackage, given: z.infer<typeof changesSchema>): Promise<Placed> {
  const names = await slideNames(file);
  // `names` is read once, before any copy is made, so a number means the same slide throughout the
  // list.
  const nameOf = (number: number): string => {
    const name = names[number - 1];
    if (name) return name;
    throw refusal(
      "NO_SUCH_SLIDE",
      `Nothing was written. The file has ${names.length} slides, and no slide ${number}.`,
    );
  };
  /** What comes behind the place of each, which others may have left. */
  const put = new Map<number, string[]>();
  // Place 0 has no slide to look up; any other must exist. Several slides put behind one place
  // keep the order in which they were given.
  const putBehind = (place: number, name: string) => {
    if (place) nameOf(place);
    put.set(place, [...(put.get(place) ?? []), name]);
  };
  const [copies, moved, gone] = [new Set<string>(), new Set<string>(), new Set<string>()];
  const contents: (readonly [string, Contents])[] = [];
  for (const one of given) {
    if ("copyOf" in one) {
      // Copied before any contents are written, so the copy has the old words even if the same
      // list also rewords its model.
      const name = await copySlide(file, nameOf(one.copyOf));
      await listSlide(file, name);
      copies.add(name);
      putBehind(one.behind ?? one.copyOf, name);
      contents.push([name, one]);
    } else if ("slide" in one) contents.push([nameOf(one.slide), one]);
    else if ("remove" in one) gone.add(nameOf(one.remove));
    else {
      moved.add(nameOf(one.move));
      putBehind(one.behind, nameOf(one.move));
    }
  }
  // The empty name stands for place 0, which makes each index the number of its slide. A moved
  // slide is left out at its old place and comes in only through `put`.
  const all = ["", ...names].flatMap((name, place) => [
    ...(name && !moved.has(name) ? [name] : []),
    ...(put.get(place) ?? []),
  ]);
  // A slide moved twice would stand there twice and is kept once. Removal comes last, so it wins
  // over a move of the same slide.
  const order = distinct(all).filter((name) => !gone.has(name));
  if (!order.length) throw refusal("NO_SLIDE_LEFT", "Nothing was written, since no slide would be left.");
  return { order, copies, moved, contents };
}

/** What may have to change on a copy too. A chart is named by the part that holds its figures. */
async function sameAsBefore(
  file: OfficePackage,
  name: string,
  { before, hasOldPicture }: { before: ReadonlyMap<Element, string>; hasOldPicture: boolean },
): Promise<string[]> {
  // A paragraph that isn't in `before` has no old text to be equal to, and so is not told.
  const texts = (await textsOn(file, name)).filter((one) => before.get(one) === textOfParagraph(one));
  const charts = await linksTo(file, name, "chart");
  const hasPicture = hasOldPicture && elementsIn(await file.part(name), "pic").length > 0;
  return [
    ...texts.map(textOfParagraph),
    ...charts.map((chart) => `[Chart] ${chart}`),
    ...(hasPicture ? ["[Picture]"] : []),
  ];
}

/**
 * The slide comes first and its notes behind it, an order that the titles rely on.
 */
async function partsOf(file: OfficePackage, name: string): Promise<Document[]> {
  const notes = await linksTo(file, name, "notesSlide");
  return Promise.all([name, ...notes].map((part) => file.part(part)));
}

/** With its notes, but without the number that the program counts. */
const textsOn = async (file: OfficePackage, name: string): Promise<Element[]> =>
  (await partsOf(file, name))
    .flatMap(paragraphsIn)
    .filter((one) => textOfParagraph(one).trim() && !elementsIn(one, "fld").length);

/** Notes the old texts in `before`. */
async function rewordSlide(
  file: OfficePackage,
  name: string,
  { changes, before }: { changes: Record<string, string>; before: Map<Element, string> },
): Promise<void> {
  const parts = await partsOf(file, name);
  const paragraphs = parts.flatMap(paragraphsIn);
  writeNumbersAsNamed(paragraphs, Object.keys(changes), null);
  writeAsGiven(paragraphs, Object.keys(changes));
  // Noted after the two calls above, so that what they alter doesn't count as a change. Where an
  // earlier entry has already noted a paragraph, its first text stays.
  for (const one of paragraphs) if (!before.has(one)) before.set(one, textOfParagraph(one));
  const { missing } = replacePhrases(paragraphs, changes);
  // One phrase that isn't found on this slide or in its notes refuses the whole list.
  if (missing.length) throw notFound(missing);
  settleLines(paragraphs, before);
  // The paragraphs are gathered anew, because a line break in a new text makes further ones and an
  // empty text takes one out, so the list from above may no longer fit.
  await turnText(file, parts.flatMap(paragraphsIn), before, null);
}
