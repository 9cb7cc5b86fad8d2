/*
 * Blacks out phrases and boxes in a document by drawing its pages as JPEG pictures with the covers
 * painted in, and building a new PDF from those pictures. Drawn glyphs are searched directly,
 * while scans go through recognised words, numbered places and the caller's --black and --open
 * answers. `boxes` and `onScans` hold what is covered, and `blacksOn` turns both into rectangles
 * at the moment a page is painted, so a page must be painted again once either has grown. The
 * painted copy is then read back where time allows, and whatever stays open or unchecked makes the
 * result an unfinished copy with red frames.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import { PDFDocument } from "pdf-lib";
import * as z from "zod";
import {
  type DrawnGlyph,
  hasTextFromTheRight,
  inWrittenOrder,
  isTurned,
} from "../../../shared/pdf-glyphs/index.ts";
import { writeWhole } from "../../base/index.ts";
import { leftToRead } from "../left-to-read.ts";
import { convertWithLibreOffice } from "../libre-office.ts";
import { checked, extensionOf, type OfficeCall, pageNumbers, refusal } from "../office-call.ts";
import { readDocument } from "../read-document.ts";
import { linesOf, type Placed, placesOverColumns } from "./column-ends.ts";
import { blackNames, decisions, isAt, numberOf, numberOfPlace, placeAt } from "./decided-places.ts";
import { readPdf } from "./existing-pdf.ts";
import { earlierReadings } from "./kept-readings.ts";
import { isLong } from "./misread-phrases.ts";
import { signsToCheck } from "./missing-letters.ts";
import {
  boxesByLine,
  coversOf,
  figuresCut,
  figuresTooNarrow,
  figuresUnderBoxes,
  isBlack,
  isOfName,
  isOver,
  type NamesOnScans,
  namesOnScans,
  type PlaceOnScan,
  partsBeside,
  placesLikeMeant,
  placesOfSamePrint,
  placesOnScan,
  type SignOnScan,
} from "./names-on-scans.ts";
import { longerWordsIn, partsIn, toldByName } from "./parts-of-names.ts";
import { pdfOfPhoto } from "./photo-pages.ts";
import { boxOnPage, boxOnPhoto, withPhotosApart } from "./photos-apart.ts";
import { placesIn, plain } from "./plain-text.ts";
import { coarse, type PagePrint } from "./same-print.ts";
import { DOUBTFUL, type ScannedWord, wordsOnScans } from "./scanned-words.ts";
import { folderOfPictures, openPdf, type Painting } from "./shown-pages.ts";
import { type Box, type Ink, inkOf, isChinese, UNREAD_SIGN } from "./signs-in-ink.ts";
import { inkInSight, unreadText } from "./unread-ink.ts";
import { readUpright, type ShownPage, showPdf } from "./upright-scans.ts";

/** In points from the top left of the page as it is shown. */
const boxSchema = z
  .tuple([
    z.coerce.number().int().positive(),
    z.coerce.number(),
    z.coerce.number(),
    z.coerce.number().positive(),
    z.coerce.number().positive(),
  ])
  .transform(([page, x, y, width, height]) => ({ page, x, y, width, height }));

const NOT_FOUND =
  "Nothing was written. Write a phrase as its page shows it, and give a box for what stands in a picture or a scan.";
const TURNED_UPRIGHT =
  "These pages lay on their side or stood on their head, and are upright in the copy. For a --box there, finish this copy without it, and then run `blacken` on the copy with that --box alone, as measured in `look`.";
/**
 * Goes out only with an unfinished copy, because a ready one is cut back to the pages that were
 * given and has no photo pages to point to.
 */
const PHOTOS_APART =
  "Photos on typed pages are read on pages of their own, which only this copy has. What is black there will be black where they stand. A --box there is given with that page, as measured in `look`.";
const BOX_ON_TURNED_PAGE =
  "Nothing was written: these pages lie on their side or stand on their head, and are turned upright for their words to be found, so a box would not be where it was measured. Run this without a --box there, and then `blacken` on the finished copy with that --box alone, as measured in `look`.";
const UNFINISHED =
  "This copy is not ready to be given away: what is framed in red is open or damaged, was not checked, or may hold what was not found. Decide on each place and phrase, and run it again.";
const TO_CHECK =
  "These pages were not checked, mostly for lack of time. Run the same command again with what you have decided: it only does what is left, and so ends on a busy machine too. A page that still stands here then cannot be read again: look at it, and answer with --checked PAGE.";
const FROM_SCAN =
  "Made from a scan, so not known to be free of what was to go: a recogniser misses names. Open every picture in `look`, signatures first, and run this again where one is readable or a word is gone. Then hand it over. That the user must look too stands on the card of a mail that brings it, or else below your answer. Only where `tellUser` is here, say it yourself, of the file that they get, unless you mail that.";
/** Nobody can promise this for them, and what is published can't be called back. */
const TELL_USER = {
  Han: "“{name}”由扫描件制作，可能有漏涂的地方：发出前请逐页看一遍，先看签名处。",
  Arabic:
    "أُعدّت النسخة «{name}» من مستند ممسوح ضوئيًا، وقد يبقى مقروءًا فيها ما كان يجب حجبه: راجع كل صفحة قبل إرسالها، وابدأ بالتواقيع.",
  Latin:
    "“{name}” was made from a scan, and something that should be black may still be readable: look through every page before it goes out, signatures first.",
};
/** Where the others were typed, and so are known to be free of it. */
const TELL_PAGES = {
  Han: "“{name}”有扫描页（第 {pages} 页），可能有漏涂的地方：发出前请逐一看过这些页，先看签名处。",
  Arabic:
    "في النسخة «{name}» صفحات ممسوحة ضوئيًا ({pages})، وقد يبقى مقروءًا فيها ما كان يجب حجبه: راجعها كلها قبل إرسالها، وابدأ بالتواقيع.",
  Latin:
    "“{name}” has scanned pages ({pages}), and something that should be black may still be readable there: look through these before it goes out, signatures first.",
};
/** Stands in the name of an unfinished copy. */
const DRAFT = { Han: "未完成", Arabic: "غير مكتمل", Latin: "unfinished" };
const NO_SCAN =
  "Nothing was written: only places on scanned pages have numbers, and only in a run that looks for phrases there.";
const OPEN_COLOR = "#e00000";
/** In points. */
const PAGE_FRAME = 6;
/** In points. A name below a seal is no higher. */
const MOST_LINE_HEIGHT = 14;
/** In signs, on each side. */
const BESIDE_PLACE = 6;
/** Fine enough for print. */
const PIXELS_PER_POINT = 2.5;
const JPEG_QUALITY = 75;
/** As in every picture that is rendered, so that a box is measured alike. Models see an A4 page no larger. */
const PIXELS_PER_POINT_TO_LOOK = 1.5;
/** Until the copy is ready, what will be black can be read: it may be a word that should stay. */
const SHADE = "#ffd24d";
// In font sizes: how far letters reach beyond their base line, and what is added on each side.
const ABOVE = 1;
const BELOW = 0.3;
const BESIDE = 0.1;
/**
 * A gap wider than this starts a new line in `readableText`: at 12 points that is 1.8 points.
 */
const APART = 0.15;
/** The shell tool ends after two minutes. */
const [MOST_READING_MS, LAST_READING_MS] = [80_000, 85_000];
/** From the beginning of the run. */
const SEARCHING_MS = 60_000;

/**
 * A copy that holds pictures of the pages alone, so that nothing is left below the black, behind the pages or in the
 * file's properties. Nor is anything left in the workspace: what is to be hidden comes with the command, an Office file needs no
 * PDF of its own before, and the pictures go that were drawn of the pages to look for it. Those of an unfinished copy still show
 * it, and go in the next run.
 */
export async function blacken(call: OfficeCall) {
  const source = call.input();
  const from = extensionOf(source);
  const content = await (from === ".pdf" ? readPdf(source, call.env) : readDocument(source));
  const phrases: string[] = [];
  // The last word stays unread here. Its base name is handed to `toldByName` further down, to be
  // held against the phrases.
  while (call.wordsLeft > 1) phrases.push(call.word());
  // Each box comes as page, x, y, width and height: "2,72,100,150,14" is a box on page 2, 150 wide
  // and 14 high. The schema turns away a page below 1 and a width or height that is not positive.
  const toCover = (call.options.box ?? []).map((box) => checked(box.split(","), boxSchema, `--box ${box}`));
  const [toBlack, toOpen] = [numbersOf("black", call), numbersOf("open", call)];
  // One phrase or one box is enough to run, but a single blank phrase stops the whole call, even
  // beside good ones. This comes before the conversion, so a wrong call does not wait for it.
  if (phrases.length + toCover.length === 0 || phrases.some((phrase) => !phrase.trim())) throw call.misuse();
  // A PDF goes on as it was read. For the rest `pdfOfPhoto` is asked first, and LibreOffice runs
  // only when that gives nothing.
  const given =
    from === ".pdf"
      ? content
      : ((await pdfOfPhoto(source, call.cwd)) ??
        (await convertWithLibreOffice(content, { from, to: ".pdf" }, call.env)));
  // The clock starts after reading and conversion, so the limits for reading and searching count
  // from here.
  const startedAt = Date.now();
  // Handed to the reader empty and looked up by page number later, so whatever asks it for ink has
  // to come after `readUpright`.
  const inks = new Map<number, Ink>();
  const reader = { env: call.env, until: startedAt + LAST_READING_MS, inks };
  const asGiven = await showPdf(given);
  const count = asGiven.pages.length;
  // Photos are set apart only when there are phrases to look for. `count` was taken before, so it
  // stays the number of given pages, and a higher number belongs to a page made for a photo.
  const { shown, photos } = phrases.length ? await withPhotosApart(asGiven) : { shown: asGiven, photos: [] };
  // A page whose photos were set apart does not count as a scan itself: its photos are handled on
  // their own pages.
  const isScan = ({ number, isScanned }: ShownPage) =>
    isScanned && !photos.some(({ page }) => page === number);
  const isToRead = (page: ShownPage) => isScan(page) && phrases.length > 0;
  const { opened, pages, words: scans, turns } = await readUpright(shown, reader, isToRead);
  const { document, paint, missingSigns } = opened;
  try {
    // Called for its check alone, as the result is dropped. The limit is the page count of the
    // opened document, photo pages included, so a box may be given on one of those too.
    for (const { page } of toCover) pageNumbers(String(page), document.numPages);
    // They were measured on it as it lay, or on an upright picture of it.
    const turnedPages = [...turns.keys()].filter((page) => page <= count);
    // `turnedPages` holds given pages only, so a box on a turned photo page is not refused here.
    if (toCover.some(({ page }) => turnedPages.includes(page)))
      throw refusal("BOX_ON_TURNED_PAGE", BOX_ON_TURNED_PAGE, { pages: turnedPages });
    // What the caller has covered in a photo is not asked about, but a letterhead stands on other pages too.
    const alone = photos.filter(
      (photo) => !photos.some((one) => one !== photo && one.ownPage === photo.ownPage),
    );
    // A box over a photo is repeated on that photo's own page, so that what it covers counts as
    // covered there as well. Photos that share an own page are left out: `blacksOn` carries the
    // boxes of an own page back to each page with that photo, so a box meant for one page would
    // turn up on the others.
    const measured = toCover.flatMap((box) => [
      box,
      ...alone
        .filter(({ page }) => page === box.page)
        .map((photo) => ({ page: photo.ownPage, ...boxOnPhoto(box, photo, turns) })),
    ]);
    // A copy, because `boxes` grows from here on while `measured` must stay what the caller gave:
    // `figuresUnderBoxes` looks at those alone.
    const boxes = [...measured];
    // Starting at 0 matters: a phrase that still has 0 at the end is a candidate for `notFound`.
    const blackened = Object.fromEntries(phrases.map((phrase) => [phrase, 0]));
    const pagesWithoutText: number[] = [];
    const scannedPages = pages.filter(isScan).map(({ number }) => number);
    // Holds the glyph objects themselves, so that `readableText` can blank them and the search
    // over columns can tell which places are already covered.
    const hiddenSigns = new Set<DrawnGlyph | ScannedWord>();
    const placed: Placed<DrawnGlyph>[] = [];
    for (const { number, glyphs } of pages) {
      const letters = glyphs.filter(({ text }) => text.trim()).length;
      if (!letters && number <= count) pagesWithoutText.push(number);
      for (const phrase of phrases)
        for (const place of placesOf(phrase, glyphs)) {
          blackened[phrase] = (blackened[phrase] ?? 0) + 1;
          boxes.push(...place.map((glyph) => ({ page: number, ...boxAround(glyph) })));
          for (const glyph of place) hiddenSigns.add(glyph);
        }
      for (const {
        text,
        left,
        right,
        y,
        fontSize,
        glyphs: [item],
      } of inWrittenOrder(glyphs))
        if (item)
          placed.push({
            text,
            page: number,
            item,
            x: left,
            y: y - fontSize,
            width: right - left,
            height: fontSize,
          });
    }
    const lines = linesOf(placed);
    // Finds phrases that the order of the glyphs breaks up. A place whose glyphs are all hidden
    // was found by the first search and is skipped, or it would be counted twice. One glyph that
    // is not hidden yet is enough to count and cover the place.
    for (const phrase of phrases)
      for (const place of placesOverColumns(phrase, lines)) {
        if (place.every(({ item }) => hiddenSigns.has(item))) continue;
        blackened[phrase] = (blackened[phrase] ?? 0) + 1;
        boxes.push(...place.map(({ page, item }) => ({ page, ...boxAround(item) })));
        for (const { item } of place) hiddenSigns.add(item);
      }
    let readable = pages.map(({ glyphs }) => `${readableText(glyphs, hiddenSigns)}\n`).join("");
    // Numbers belong to places on scans that a phrase search has found. Without phrases or scanned
    // pages none can be matched, so any number is refused, while a bare "all" is let through.
    if ((!phrases.length || !scannedPages.length) && [...toBlack, ...toOpen].some((one) => one !== "all"))
      throw refusal("NO_NUMBER", NO_SCAN, { numbers: [...toBlack, ...toOpen] });
    // Ink that the recogniser gave no words for. A page without an entry in `inks` adds nothing
    // here.
    const unread = [...scans].flatMap(([page, words]) => {
      const ink = inks.get(page);
      return ink ? unreadText(words, ink).map((box) => ({ page, ...box })) : [];
    });
    // Such a line has no words that could make up a place, so when the caller names its number it
    // is covered as a plain box.
    boxes.push(...unread.filter((line) => toBlack.includes(numberOf(line.page, line))));
    // Each reading may see other signs, and place the same ones elsewhere. Any of them may have given a number.
    const readings = [...scans];
    // Adds the readings kept for the same ink, so `readings` may hold one page several times. A
    // number told in an earlier run can then still be found.
    for (const [page, ink] of inks)
      for (const words of await earlierReadings(call.env, ink)) readings.push([page, words]);
    // `decide` changes `onScans` in place, and everything below goes on reading that same array.
    // What a page shows therefore depends on which decisions were made before it was painted.
    const { onScans, unsure, all, decide, askAbout, takeMeant, asked, uncovered } = decisions(
      toBlack,
      toOpen,
    );
    decide(namesOnScans(scans, phrases, unread));
    askAbout(readings.flatMap(([page, words]) => placesOnScan(page, words, phrases)));
    // Serves later as the estimate of how long it takes to read the copy back.
    const readingMs = Date.now() - startedAt;
    // Refuses only when nothing at all would be black. The first call lets doubtful places count,
    // since a --black number may still turn them black. The second passes 0, when all decisions
    // are made. The refusal lists the doubtful places with their numbers, so that the caller can
    // answer.
    const refuseEmpty = (candidates: number) => {
      if (boxes.length || onScans.length || candidates) return;
      throw refusal("TEXT_NOT_FOUND", NOT_FOUND, {
        missing: phrases,
        ...(unsure.length && { notBlack: unsure.map(told) }),
      });
    };
    refuseEmpty(unsure.length);

    // Worked out afresh on each call, because `boxes` and `onScans` keep growing. For a page with
    // photos it calls itself on each photo's own page and maps the result back to where the photo
    // stands. It ends at pages that hold no photo.
    const blacksOn = (number: number): Box[] => {
      const ink = inks.get(number);
      const named = ink ? onScans.filter(({ page }) => page === number) : [];
      return [
        ...boxes.filter(({ page }) => page === number),
        ...named.flatMap((one) => (ink ? coversOf(one, ink) : [])),
        ...photos
          .filter(({ page }) => page === number)
          .flatMap((photo) => blacksOn(photo.ownPage).map((box) => boxOnPage(box, photo, turns))),
      ];
    };
    // Depends on the blacks as they are at the moment of the call. Without ink for the page, or
    // when `inkInSight` finds nothing, the sign's own box is used.
    const placeInSight = (page: number, text: string, sign: Box): Box => {
      const ink = inks.get(page);
      return (ink && inkInSight(text, sign, blacksOn(page), ink)) ?? sign;
    };
    const pictures: Picture[] = [];
    const prints = new Map<number, { print: PagePrint; scale: number }>();
    const draw = async (number: number, pixelsPerPoint: number) => {
      const painting = await paint(await document.getPage(number), pixelsPerPoint);
      const { context, width, height, scale } = painting;
      // Boxes are multiplied by `scale` when they are filled, so a transform left over from
      // painting the page would be applied on top and move every cover.
      context.setTransform(1, 0, 0, 1, 0, 0);
      const inkThere = () => {
        // Pixels are read in whole numbers, so a broken edge is dropped: 595.3 points at a scale
        // of 2.5 are 1488.25 pixels, of which 1488 are read.
        const [across, down] = [Math.floor(width * scale), Math.floor(height * scale)];
        return inkOf(context.getImageData(0, 0, across, down).data, across, down, scale);
      };
      // The frames go first and the covers over them, so that no red line runs across a cover.
      const cover = (color: string, marked?: readonly Box[]) => {
        if (marked) markOpen(context, marked, { x: 0, y: 0, width, height }, scale);
        context.fillStyle = color;
        for (const box of blacksOn(number)) fillWholePixels(context, box, scale);
      };
      return { ...painting, inkThere, cover };
    };
    const paintPage = async (number: number, marked?: readonly Box[]) => {
      const { canvas, width, height, scale, inkThere, cover } = await draw(number, PIXELS_PER_POINT);
      // The print has to be taken before `cover`, as the search for the same print compares what
      // the page shows without blacks. It is taken once for each page, and later paintings keep
      // it.
      if (scans.has(number) && !prints.has(number)) prints.set(number, { print: coarse(inkThere()), scale });
      cover("black", marked);
      // Replaces the picture of an earlier painting, so painting a page again is how a new black,
      // or a red frame, gets into the copy.
      pictures[number - 1] = { jpeg: await canvas.encode("jpeg", JPEG_QUALITY), width, height };
    };
    // With `marked` it shows an unfinished copy: every scanned page, photo pages too, in yellow
    // with frames. Without it, it shows the given pages that are scans or carry photos, in black,
    // and adds the words for the user. Where no page has ink to show, it returns nothing at all.
    const toLookAt = async (marked?: ReadonlyMap<number, readonly Box[]>) => {
      const look = new Map<number, string>();
      // Photos stand on their pages again.
      const pagesInCopy = [
        ...scannedPages.filter((page) => page <= count),
        ...photos.map(({ page }) => page),
      ];
      const toShow = marked ? scannedPages : [...new Set(pagesInCopy)].sort((one, other) => one - other);
      for (const number of toShow) {
        const { canvas, context, inkThere, cover } = await draw(number, PIXELS_PER_POINT_TO_LOOK);
        const isBlank = !inkThere().data.some(Boolean);
        if (isBlank) continue;
        // Multiplying keeps dark print dark below the yellow, so it can still be read, while white
        // paper takes the colour. Black multiplied with anything stays black, so the same mode
        // serves a finished copy.
        context.globalCompositeOperation = "multiply";
        cover(marked ? SHADE : "black", marked?.get(number));
        const image = path.join(folderOfPictures(content, call.cwd), `page-${number}.jpg`);
        await writeWhole(image, await canvas.encode("jpeg", JPEG_QUALITY));
        look.set(number, image);
      }
      if (!look.size) return {};
      const images = { look: [...look.values()] };
      if (marked) return images;
      // When fewer pages are shown than were given, the text names them: pages 2 and 4 of 5 give
      // "2, 4". The other text has no {pages}, so the replacement leaves it as it is. {name} stays
      // in the text here.
      const words = inLanguageOf(readable, look.size < count ? TELL_PAGES : TELL_USER);
      const tellUser = words.replace("{pages}", [...look.keys()].join(", "));
      return { fromScan: FROM_SCAN, tellUser, ...images };
    };
    // Every page has to be painted once before the next step, because painting is also what fills
    // `prints`.
    for (let number = 1; number <= document.numPages; number += 1) await paintPage(number);
    const alike = placesOfSamePrint(all, prints, scans, phrases, startedAt + SEARCHING_MS);
    // Repaints just the pages on which `decide` reports something, so that `pictures` keeps up
    // with `onScans`.
    const add = async (places: NamesOnScans) => {
      const pages = [...new Set(decide(places).map(({ page }) => page))];
      for (const page of pages) await paintPage(page);
      return pages;
    };
    await add(alike);
    // Only now, so that the same places are found as in the run that named them.
    const meant = takeMeant();
    await add({ found: meant, unsure: [] });
    const misread = meant.filter(({ isMisread }) => isMisread);
    // Places that look like a misread one the caller has named are put forward as doubtful first.
    // `takeMeant` is then called a second time, as a --black number may stand for one of these new
    // places.
    const likeMeant = placesLikeMeant(misread, prints, scans, startedAt + SEARCHING_MS);
    decide({ found: [], unsure: likeMeant.unsure });
    await add({ found: takeMeant(), unsure: [] });
    // Whatever signs the caller names, such as one that is left of a name.
    const named = toBlack.flatMap((number) => placeAt(number, readings, phrases) ?? []);
    // A later reading may have placed what it sees beside a black on that black.
    const beside = named.flatMap(({ page, place: [sign, ...others] }) =>
      sign && !others.length && !scans.get(page)?.includes(sign)
        ? [{ page, ...placeInSight(page, sign.text, sign) }]
        : [],
    );
    boxes.push(...beside);
    for (const page of new Set(beside.map((one) => one.page))) await paintPage(page);
    const notBlackYet = named.filter(({ page, place }) => !isBlack(page, place[0] as Box, onScans));
    await add({ found: notBlackYet, unsure: [] });
    refuseEmpty(0);
    // Put together before any red frame is painted, so that the reading back sees the pages with
    // their blacks alone.
    const pdf = await pdfOf(pictures);

    // Begins with each page that has a black on its scan, and loses those that are read back. What
    // is left over is told to the caller as not checked.
    const notChecked = new Set(onScans.map(({ page }) => page));
    // Reading back is taken to last as long as the first reading. If that took 30 seconds, it
    // starts at 45 seconds, as 75 is within 80, but not at 55, which would make 85.
    const hasTime = notChecked.size > 0 && Date.now() - startedAt + readingMs <= MOST_READING_MS;
    const readAgain = hasTime
      ? await readBack(await pdf.save(), [...notChecked], reader, blacksOn)
      : new Map<number, readonly ScannedWord[]>();
    for (const page of readAgain.keys()) notChecked.delete(page);
    const seenAgain = [...readAgain].flatMap(([page, words]) => words.map((word) => ({ page, word })));
    const found = [...readAgain].flatMap(([page, words]) => placesOnScan(page, words, phrases));
    // A phrase recognised in the copy wholly on covered places can still be read there, so it is
    // kept with a box for each line.
    const readThrough = found
      .filter(({ page, place }) => place.every((word) => isBlack(page, word, onScans)))
      .flatMap(({ phrase, page, place }) => boxesByLine(place).map((word) => ({ text: phrase, page, word })));
    // What was not recognised at first may be now.
    askAbout(found);
    const stillReadable = partsBeside(onScans, readAgain);
    const cut = figuresCut(onScans, readAgain);
    // Has to follow the removal of the pages read back, or a page whose search was cut short would
    // pass as checked.
    for (const page of [...alike.notSearched, ...likeMeant.notSearched]) notChecked.add(page);
    // Clears the pictures of earlier runs and must come before `toLookAt`, which writes into the
    // same folder. With `force` a missing folder is no error.
    await rm(folderOfPictures(content, call.cwd), { recursive: true, force: true });
    // An address may stand within a longer one that is black.
    for (const phrase of blackNames(onScans))
      if (phrase in blackened) blackened[phrase] = (blackened[phrase] ?? 0) + 1;
    const black = phrases.filter((phrase) => blackened[phrase]).map(plain);
    const isBoxed = (page: number, word: Box) => boxes.some((box) => box.page === page && isOver(box, word));
    // Hardly anything else looks like a whole number or address.
    const isReadBelowBox = (phrase: string) =>
      unsure.some(
        (one) =>
          one.phrase === phrase &&
          (!one.isMisread || isLong(phrase)) &&
          one.place.every((word) => isBoxed(one.page, word)),
      );
    // A phrase counts as found when it was covered, when it is part of another covered phrase, or
    // when it was read below a box. With "12 Hill Road" black, "Hill Road" is not reported even if
    // it stands nowhere alone.
    const notFound = phrases.filter(
      (phrase) =>
        !blackened[phrase] &&
        !black.some((other) => other.includes(plain(phrase))) &&
        !isReadBelowBox(phrase),
    );
    const isHidden = (page: number, word: Box) => isBoxed(page, word) || isBlack(page, word, onScans);
    const openWords = (reading: ReadonlyMap<number, readonly ScannedWord[]>) =>
      [...reading]
        .map(([page, words]) => words.map((word) => (isHidden(page, word) ? "" : word.text)).join(" "))
        .join("\n");
    // From here on the text includes the open words of the scans, so the language, the parts of
    // names and the words left to read are judged on both kinds of page.
    readable += openWords(scans);
    // Either reading of a scan may see what the other has misread.
    const openTexts = [openWords(readAgain), readable];
    // Where both texts give an entry for the same key, the one from `readable` stands, as it is
    // assigned last.
    const partsLeft = Object.assign({}, ...openTexts.map((text) => partsIn(text, phrases)));
    const inLongerWords = longerWordsIn(openTexts, phrases);
    const answer = {
      pdf,
      draft: inLanguageOf(readable, DRAFT),
      blackened,
      ...(notFound.length && { notFound }),
      ...(Object.keys(partsLeft).length && { partsLeft }),
      ...(inLongerWords.length && { inLongerWords }),
      ...toldByName(path.basename(call.lastWord), phrases),
      ...(turnedPages.length > 0 && { turnedUpright: { pages: turnedPages, note: TURNED_UPRIGHT } }),
      pagesWithoutText,
      ...signsToCheck(missingSigns),
    };
    const toRead = phrases.length ? leftToRead(readable.trim(), "the file that you blackened") : {};
    // Without phrases or without scanned pages there are no places to decide on, so the first PDF
    // is the result. Scans covered by boxes alone still get their pictures and the warning for the
    // user.
    if (!phrases.length || !scannedPages.length) return { ...(await toLookAt()), ...answer, ...toRead };
    const notRecognised = scannedPages.filter((page) => !scans.has(page));
    const alsoBlack = onScans.filter(({ isMisread }) => isMisread);
    // Each reading may see other signs. What was to be black and is not would be open without a word.
    const isHit = (number: string) =>
      scans.has(Number(number)) ||
      readings.some(([page, words]) => words.some((word) => isAt(number, page, word))) ||
      seenAgain.some(({ page, word }) => isAt(number, page, word)) ||
      unread.some(({ page, ...line }) => isAt(number, page, line)) ||
      [...notChecked, ...notRecognised].some((page) => number.startsWith(`${page}-`));
    const isCovered = (number: string) =>
      onScans.some(({ page, place }) => place.some((word) => isAt(number, page, word))) ||
      boxes.some(({ page, ...box }) => isAt(number, page, box));
    // The two options are held to different standards. A --black number must really be covered in
    // the end, while an --open number only has to match something that was seen. "all" names no
    // place and is left out.
    const notHit = [
      ...toBlack.filter((number) => number !== "all" && !isCovered(number)),
      ...toOpen.filter((number) => !isHit(number)),
    ];
    const notBlack = asked().filter((one) => !one.place.every((word) => isHidden(one.page, word)));
    const undecided = (signs: readonly SignOnScan[]) =>
      signs.filter(({ page, word }) => !toOpen.some((number) => isAt(number, page, word)));
    const narrow = figuresTooNarrow(onScans);
    const underBoxes = figuresUnderBoxes(measured, scans).filter(
      ({ page, word }) => !isBlack(page, word, onScans),
    );
    // Compared by the word object, so that a figure found by both checks is told once.
    const others = cut.filter(({ word }) => !narrow.some((one) => one.word === word));
    const parts = undecided(stillReadable);
    const figures = undecided([...narrow, ...others, ...underBoxes]);
    // Its number would free the name.
    const through = readThrough.filter(({ page, word }) => !isBoxed(page, word));
    // It may stand there as quite other signs, at all its places.
    const answered = (call.options.absent ?? []).map(plain);
    // --absent only stops a phrase from keeping the copy unfinished. It is still listed under
    // `notFound` in the answer.
    const unanswered = notFound.filter((phrase) => !answered.includes(plain(phrase)));
    // A sign is settled when it is covered, or when the reading back saw a word over it with
    // enough confidence that does not belong to a name.
    const isTold = (page: number, sign: Box) =>
      isHidden(page, sign) ||
      seenAgain.some(
        ({ page: there, word }) =>
          there === page &&
          word.confidence >= DOUBTFUL &&
          !isOfName(word.text, phrases) &&
          isOver(word, sign),
      );
    // A single unsettled sign keeps the whole line open. The caller can free a line by its number,
    // or all such lines of page 4 with --open 4.
    const notRead = unread.filter(
      ({ page, ...line }) =>
        ![numberOf(page, line), String(page)].some((number) => toOpen.includes(number)) &&
        signsWithin(line).some((sign) => !isTold(page, sign)),
    );
    // Whoever cannot have a page read answers for it after a look.
    const looked = (call.options.checked ?? []).flatMap((pages) => pageNumbers(pages, document.numPages));
    const bared = uncovered().filter(
      ({ page, place }) => !looked.includes(page) && !place.every((word) => isHidden(page, word)),
    );
    const open = [
      ...notRead.map(({ page, ...line }) => ({ page, boxes: [line] })),
      ...[...notBlack, ...bared].map(({ page, place }) => ({ page, boxes: boxesByLine(place) })),
      ...parts.map(({ page, text, word }) => ({ page, boxes: [placeInSight(page, text, word)] })),
      ...[...through, ...figures].map(({ page, word }) => ({ page, boxes: [word] })),
    ];
    // A phrase or number that was not found could be on any scan, so all scanned pages are framed
    // then, not just those with an open place.
    const isAnywhere = unanswered.length + notHit.length > 0;
    const [unchecked, unrecognised] = [[...notChecked], notRecognised].map((pages) =>
      pages.filter((page) => !looked.includes(page)),
    ) as [number[], number[]];
    const isUnfinished = open.length + unchecked.length + unrecognised.length > 0 || isAnywhere;
    // A page without open places gets an empty list, which still draws the frame around the page
    // itself.
    const marked = new Map(
      (isAnywhere ? scannedPages : [...unchecked, ...unrecognised, ...open.map(({ page }) => page)]).map(
        (number) => [number, open.filter(({ page }) => page === number).flatMap((one) => one.boxes)],
      ),
    );
    for (const [page, places] of marked) await paintPage(page, places);
    // Blacks found on a photo's own page led to a repainting of that page alone. The page where
    // the photo stands has to be painted again here, or it would lack them.
    for (const { page } of photos) if (!marked.has(page)) await paintPage(page);
    // The order of the keys counts: `pdf` comes after `answer` and so takes the place of the PDF
    // that was read back, which has neither frames nor the last paintings. An unfinished copy
    // keeps the photo pages, and a ready one is cut to `count`.
    return {
      ...(isUnfinished && { unfinished: UNFINISHED }),
      ...(isUnfinished &&
        photos.length > 0 && {
          photosApart: {
            photos: photos.map(({ page, ownPage }) => `page ${ownPage}: a photo on page ${page}`),
            note: PHOTOS_APART,
          },
        }),
      ...(await toLookAt(isUnfinished ? marked : undefined)),
      ...answer,
      pdf: await pdfOf(isUnfinished ? pictures : pictures.slice(0, count)),
      ...(!isUnfinished && toRead),
      ...(notHit.length && { numbersNotFound: notHit }),
      ...(notBlack.length && { notBlack: notBlack.map(told) }),
      ...(bared.length && { uncovered: bared.map(told) }),
      ...(notRead.length && {
        notRead: notRead.map(({ page, ...line }) => ({
          number: numberOf(page, line),
          box: boxText(page, line),
          within: besideInk(line, scans.get(page) ?? []),
        })),
      }),
      ...(parts.length + through.length && {
        stillReadable: [
          ...parts.map(asSign),
          ...through.map(({ text, page, word }) => ({ text, box: boxText(page, word) })),
        ],
      }),
      ...(figures.length && { figuresCut: figures.map(asSign) }),
      ...(alsoBlack.length && { alsoBlack: alsoBlack.map(told) }),
      ...(unchecked.length && { notChecked: unchecked, toCheck: TO_CHECK }),
      notRecognised: unrecognised,
      black: onScans
        .filter(({ isMisread }) => !isMisread)
        .map(told)
        .map(({ number, within }) => `${number} ${within}`),
    };
  } finally {
    // Runs on the early return and on refusals thrown above as well, so the opened document is
    // released each time.
    await document.destroy();
  }
}

function numbersOf(name: "black" | "open", { options }: OfficeCall): string[] {
  // An option may be repeated, and each may hold several numbers parted by commas or blanks. Both
  // names take forms like "2-100-340", with or without a fourth part. Beyond that --black takes
  // "all", and --open takes a bare page number such as "3". One wrong entry refuses the whole
  // call.
  const numbers = (options[name] ?? []).flatMap((option) => option.split(/[\s,]+/)).filter(Boolean);
  const wrong = numbers.filter(
    (number) =>
      !/^\d+-\d+-\d+(-\d+)?$/.test(number) && !(name === "black" ? number === "all" : /^\d+$/.test(number)),
  );
  if (!wrong.length) return numbers;
  throw refusal(
    "NO_NUMBER",
    `Nothing was written: --${name} takes the numbers of places as they were told.`,
    { wrong },
  );
}

/** As many as would stand there, if they were as wide as the line is high. A seal has several lines. */
const signsWithin = ({ x, y, width, height }: Box): Box[] => {
  // A box 40 wide and 30 high is cut into squares of 14. They start at 0, 14 and 26 across and at
  // 0, 14 and 16 down, so nine in all: the last one is pulled back to end at the edge and may
  // overlap its neighbour.
  const size = Math.min(height, MOST_LINE_HEIGHT);
  const startsIn = (from: number, length: number) =>
    Array.from({ length: Math.ceil(length / size) }, (_, index) =>
      Math.min(from + index * size, from + length - size),
    );
  return startsIn(y, height).flatMap((top) =>
    startsIn(x, width).map((left) => ({ x: left, y: top, width: size, height: size })),
  );
};

const asSign = ({ page, text, word }: SignOnScan) => ({ number: numberOf(page, word), text });

/** With the signs beside it, which tell whether it is the name or an ordinary word. */
function told(one: PlaceOnScan) {
  const { phrase, place, words } = one;
  const [first, last] = [place[0], place.at(-1)];
  if (!first || !last) throw new Error("A place has signs.");
  const blank = /\p{sc=Han}/u.test(phrase) ? "" : " ";
  const join = (signs: readonly ScannedWord[]) => signs.map(({ text }) => text).join(blank);
  // Found by identity, so the signs of a place must be the very objects in `words`, and in that
  // order.
  const [from, to] = [words.indexOf(first), words.indexOf(last) + 1];
  const text = join(place);
  // Near the beginning a negative start would count from the end of the list, so it is held at 0.
  const before = join(words.slice(Math.max(0, from - BESIDE_PLACE), from));
  const within = [before, `[${text}]`, join(words.slice(to, to + BESIDE_PLACE))].join(blank);
  return { number: numberOfPlace(one), text, like: phrase, within };
}

/** What stands beside it in its row, else in the row above: whoever sees no pictures can tell a judge from a party by it. */
function besideInk(ink: Box, words: readonly ScannedWord[]): string {
  const blank = words.some(({ text }) => isChinese(text)) ? "" : " ";
  const join = (signs: readonly ScannedWord[]) => signs.map(({ text }) => text).join(blank);
  const middleOf = ({ y, height }: Box) => y + height / 2;
  // A word belongs to the row when its middle lies within the height of the box. The result runs
  // from left to right, whatever the order of the words.
  const rowOf = (row: Box) =>
    words
      .filter((word) => middleOf(word) > row.y && middleOf(word) < row.y + row.height)
      .toSorted((one, other) => one.x - other.x);
  const own = rowOf(ink);
  const before = own.filter(({ x, width }) => x + width / 2 < ink.x);
  const after = own.filter(({ x, width }) => x + width / 2 > ink.x + ink.width);
  // Shows what was read over the ink itself, or the sign for unread where nothing was.
  const place = `[${join(own.filter((word) => isOver(ink, word))) || UNREAD_SIGN}]`;
  if (before.length + after.length > 0)
    return [join(before.slice(-BESIDE_PLACE)), place, join(after.slice(0, BESIDE_PLACE))].join(blank).trim();
  // Reached only when nothing stands to the left or right. The word nearest above then sets the
  // row, of which the first 12 words are shown.
  const above = words.filter((word) => middleOf(word) < ink.y);
  const nearest = above.toSorted((one, other) => middleOf(other) - middleOf(one))[0];
  return nearest ? `${join(rowOf(nearest).slice(0, 2 * BESIDE_PLACE))} / ${place}` : place;
}

/** The user must not take it for finished, nor send it off. */
function markOpen(context: Painting["context"], places: readonly Box[], page: Box, scale: number): void {
  context.fillStyle = OPEN_COLOR;
  const frame = ({ x, y, width, height }: Box, line: number) => {
    fillWholePixels(context, { x, y, width, height: line }, scale);
    fillWholePixels(context, { x, y: y + height - line, width, height: line }, scale);
    fillWholePixels(context, { x, y, width: line, height }, scale);
    fillWholePixels(context, { x: x + width - line, y, width: line, height }, scale);
  };
  frame(page, PAGE_FRAME);
  // Grown by 2 points on each side with a line of 1, so a gap of 1 point stays between the frame
  // and the place: a box at x 100 and 50 wide is framed from 98 to 152.
  for (const { x, y, width, height } of places)
    frame({ x: x - 2, y: y - 2, width: width + 4, height: height + 4 }, 1);
}

async function readBack(
  content: Uint8Array,
  pages: readonly number[],
  ...how: [reader: Parameters<typeof wordsOnScans>[2], blacks: (page: number) => readonly Box[]]
) {
  const copy = await openPdf(Buffer.from(content));
  try {
    // The `await` is needed: without it the copy would be destroyed while it is still being read.
    return await wordsOnScans(copy, pages, ...how);
  } finally {
    await copy.document.destroy();
  }
}

interface Picture {
  /**
   * Encoded at a finer scale than the page, whose `width` and `height` are in points, as `pdfOf`
   * uses them for the page size.
   */
  readonly jpeg: Buffer;
  readonly width: number;
  readonly height: number;
}

async function pdfOf(pictures: readonly Picture[]) {
  // By default pdf-lib writes a producer and dates of its own into a new document, which this
  // turns off.
  const pdf = await PDFDocument.create({ updateMetadata: false });
  for (const { jpeg, width, height } of pictures)
    pdf.addPage([width, height]).drawImage(await pdf.embedJpg(jpeg), { width, height });
  return pdf;
}

/**
 * In the order that --box takes, so the answer can be given back as an option. Rounding may move
 * an edge by up to half a point.
 */
const boxText = (page: number, { x, y, width, height }: Box) =>
  [page, x, y, width, height].map(Math.round).join();

function readableText(glyphs: readonly DrawnGlyph[], hidden: ReadonlySet<unknown>): string {
  // The end of the last sign and its base line. They carry over from the upright glyphs to the
  // turned ones.
  let [right, line] = [0, 0];
  const upright = inWrittenOrder(glyphs).map((sign) => {
    // A new line begins when the base line moves by more than half the font size, or after a gap:
    // at 12 points, from 104 to 106 is enough, as 2 is more than 1.8. A hidden sign leaves a
    // blank, so that its neighbours do not run together into one word.
    const isApart = Math.abs(sign.y - line) > sign.fontSize / 2 || sign.left - right > APART * sign.fontSize;
    [right, line] = [sign.right, sign.y];
    return (isApart ? "\n" : "") + (sign.glyphs.some((glyph) => hidden.has(glyph)) ? " " : sign.text);
  });
  // Turned text may run in any direction, so the distance is measured from the end point of the
  // last glyph, not along a row.
  const turned = glyphs.filter(isTurned).map((glyph) => {
    const isApart = Math.hypot(glyph.left - right, glyph.y - line) > APART * glyph.fontSize;
    [right, line] = [glyph.right, glyph.rightY];
    return (isApart ? "\n" : "") + (hidden.has(glyph) ? " " : glyph.text);
  });
  const sideways = turned.join("").replace(/\S+/g, (word) =>
    // Such letters are drawn from the left.
    hasTextFromTheRight(word) ? [...word].reverse().join("") : word,
  );
  return `${upright.join("")}\n${sideways}`;
}

/** Digits and marks tell nothing. */
function inLanguageOf(text: string, words: Readonly<Record<"Han" | "Arabic" | "Latin", string>>): string {
  // Only the count of letters decides: 10 Chinese characters weigh 30 and win over 25 Latin
  // letters.
  const count = (letters: RegExp) => text.match(letters)?.length ?? 0;
  // A Chinese character stands for a word.
  const [chinese, arabic, latin] = [
    3 * count(/\p{sc=Han}/gu),
    count(/\p{sc=Arabic}/gu),
    count(/\p{sc=Latin}/gu),
  ];
  // Latin also wins a tie, and so is the answer for a text without any of these letters.
  if (Math.max(chinese, arabic) <= latin) return words.Latin;
  return chinese > arabic ? words.Han : words.Arabic;
}

/** A pixel that is black in part would be darker where two boxes meet, and so tell how wide each letter is. */
function fillWholePixels(context: Painting["context"], box: Box, scale: number): void {
  // Rounded outwards, so no edge of the box stays partly bare: from 10.3, 5 wide, at a scale of
  // 2.5, pixels 25 to 39 are filled, not 25.75 to 38.25.
  const [left, top] = [Math.floor(box.x * scale), Math.floor(box.y * scale)];
  const [right, bottom] = [Math.ceil((box.x + box.width) * scale), Math.ceil((box.y + box.height) * scale)];
  context.fillRect(left, top, right - left, bottom - top);
}

/** The glyphs of each place where it stands, blanks included. */
function placesOf(phrase: string, glyphs: readonly DrawnGlyph[]): DrawnGlyph[][] {
  // Turned glyphs are searched apart, in the order in which they were drawn, each as a sign of its
  // own.
  const turned = glyphs.filter(isTurned).map((glyph) => ({ text: glyph.text, glyphs: [glyph] }));
  const orders = [inWrittenOrder(glyphs), turned];
  // Such letters are drawn from the left.
  if (hasTextFromTheRight(phrase)) orders.push(turned.toReversed());
  return orders.flatMap((signs) => placesIn(signs, phrase));
}

function boxAround({ left, right, y, rightY, fontSize, up: [across, down] }: DrawnGlyph) {
  const heights = [ABOVE, -BELOW];
  const xs = heights.flatMap((height) => [left + height * across, right + height * across]);
  const ys = heights.flatMap((height) => [y + height * down, rightY + height * down]);
  const [x, top] = [Math.min(...xs) - BESIDE * fontSize, Math.min(...ys) - BESIDE * fontSize];
  return {
    x,
    y: top,
    width: Math.max(...xs) + BESIDE * fontSize - x,
    height: Math.max(...ys) + BESIDE * fontSize - top,
  };
}
