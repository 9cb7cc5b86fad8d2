/* Chapters that lie in files of their own become one book, each as it is there. */
import type { Element } from "@xmldom/xmldom";
import { noteSources } from "../made-files.ts";
import { checked, officeCommand, writeOutput } from "../office-call.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { paperSchema } from "../paper.ts";
import { readDocument } from "../read-document.ts";
import { shortList } from "../short-list.ts";
import { removeComments } from "../templates/final-text.ts";
import { lookSchema, pagesSchema } from "../text/manuscript.ts";
import { append, beginNotes } from "./appended-text.ts";
import { MAIN, shortened, textOf } from "./blocks.ts";
import { keepFirstAsPaper } from "./bound-papers.ts";
import { bringChapter } from "./brought-chapter.ts";
import { CONTENTS_TO_RENEW, headingLevels } from "./contents.ts";
import type { Field } from "./fields.ts";
import { numberDrawings } from "./form.ts";
import { wordsIn } from "./length-of-text.ts";
import { fillContents, NO_HEADINGS_YET } from "./new-contents.ts";
import { blocksOffPaper } from "./off-the-paper.ts";
import { setOnePaper } from "./one-paper.ts";
import { watchRoomBelowFigures } from "./room-below-figures.ts";
import { runOnParts } from "./running-parts.ts";
import { setUsualLook } from "./usual-look.ts";

const COMMENTS_LEFT_OUT =
  "The new file has none of these comments. They are still in the files that it was made from.";

/**
 * Gives false when there are no comments. Spreading false into an answer adds no key, so callers
 * need no check of their own.
 */
const toldComments = (comments: readonly string[]) =>
  comments.length > 0 && { commentsLeftOut: { note: COMMENTS_LEFT_OUT, comments } };

const PAPER_CHANGED =
  "These files were written on another paper. Wide tables and pictures were made to fit, and margins are narrower on a smaller paper: look at the pages, and tell the user. Where another paper is meant for all, run it again with --paper, such as A4.";

const FIRST_IN_CONTENTS =
  'What the contents list first of each file. Where that is null, or an office in place of the title, make the title a heading in a copy of that file, with replace_text.cjs and { "Minutes of May": "# Minutes of May" }, and join these again.';

/** Of the files that came behind the book's own text, each with its blocks. */
async function firstInContents(book: OfficePackage, files: ReadonlyMap<string, readonly Element[]>) {
  // The level is null for a line that is no heading, which is how the search below tells the two
  // apart.
  const levelOf = await headingLevels(book);
  const titles = [...files].map(([name, blocks]) => {
    // A block that is no paragraph, such as a table, is opened into the paragraphs within it, so a
    // title set in a table is found too.
    const lines = blocks.flatMap((block) => (block.localName === "p" ? block : elementsIn(block, "p")));
    // A heading without words is passed over, and the next one with words counts.
    const title = lines.find((line) => levelOf(line) !== null && textOf(line).trim());
    return { file: name, title: title ? shortened(textOf(title).trim()) : null };
  });
  return { note: FIRST_IN_CONTENTS, titles: shortList(titles) };
}

const FORMS = [
  "FILE.docx FILE.docx ... OUTPUT.docx [--paper A4] [--orientation portrait] [--columns 2] [--runOn [--countOn]]",
  "FILE.docx OUTPUT.docx [--paper A4] [--orientation landscape] [--columns 2] [--size 12] [--lineSpacing 1.5]",
  'FILE.docx OTHER.docx OUTPUT.docx --chapter "3 Lakes" [--before "4 Seas"]',
];

/**
 * The number of inputs and the options choose one of three ways: one file gets new pages or a new
 * look, a chapter is brought from a second file into the first, or all files are joined. Each way
 * ends by saving the first package, into which the others were brought, as the output.
 */
export const joinDocuments = officeCommand(FORMS, async (call) => {
  const {
    paper: named,
    orientation,
    columns,
    size,
    lineSpacing,
    chapter,
    before,
    runOn,
    countOn,
  } = call.options;
  const asked = named === undefined ? undefined : checked(named, paperSchema, "--paper");
  const look = checked({ size, lineSpacing }, lookSchema, "options");
  const pages = checked({ orientation, columns }, pagesSchema, "options");
  const hasPages = Boolean(asked ?? orientation ?? columns);
  const hasLook = Boolean(size ?? lineSpacing);
  const sources = [call.input(".docx")];
  // The last word is left for the output, so every word before it is an input.
  while (call.wordsLeft > 1) sources.push(call.input(".docx"));
  const isChapter = chapter !== undefined;
  // One file alone needs an option for pages or look, or there would be nothing to do. With two or
  // more, --size and --lineSpacing are refused.
  if (sources.length === 1 ? !hasPages && !hasLook : hasLook) throw call.misuse();
  // A chapter takes exactly two files and no page options, and --before has a meaning only beside
  // --chapter.
  if (isChapter ? sources.length !== 2 || hasPages : before !== undefined) throw call.misuse();
  if (runOn ? sources.length === 1 || isChapter : countOn) throw call.misuse();
  const output = call.output(".docx");
  // The packages keep the order of the sources, so files[2] was read from sources[2]. The lookups
  // by index further down rest on this.
  const files = await Promise.all(
    sources.map(async (source) => OfficePackage.open(await readDocument(source), source)),
  );
  // This has to begin before anything below changes the files. The functions it gives are called
  // once paper, look or chapter are set, and before saving.
  const watched = await Promise.all(files.map(watchRoomBelowFigures));
  const keepFiguresApart = () => Promise.all(watched.map((keepApart) => keepApart()));
  const [book, ...others] = files as [OfficePackage, ...OfficePackage[]];
  if (!others.length) {
    const paper = hasPages && (await setOnePaper(files, asked, pages)).paper;
    // Also called when only page options were given; both values of the look are then undefined.
    const keptLooks = await setUsualLook(book, look);
    await keepFiguresApart();
    const written = await writeOutput(output, await book.save());
    // Comes after writing, so a write that fails leaves no sources noted for the output.
    noteSources(output, sources);
    return { ...written, ...(paper && { paper }), ...keptLooks, ...(await blocksOffPaper(book)) };
  }
  const [other] = others;
  if (isChapter && other) {
    const { comments, ...told } = await bringChapter(book, other, { chapter, before });
    await keepFiguresApart();
    const written = await writeOutput(output, await book.save());
    noteSources(output, sources);
    return { ...written, words: await wordsIn(book), ...told, ...toldComments(comments) };
  }
  const comments = (await Promise.all(files.map(removeComments))).flat();
  const { paper, changed } = await setOnePaper(files, asked, pages);
  await keepFiguresApart();
  // What comes back as changed are places in the list of files, turned here into the names of
  // their sources.
  const onOtherPaper = sources.filter((_, index) => changed.includes(index));
  if (!runOn) {
    beginNotes(await book.part(MAIN));
    await keepFirstAsPaper(book, others);
  }
  const counted = runOn ? await runOnParts(book, others, countOn === true) : {};
  const appended = new Map<string, readonly Element[]>();
  // One after another, since each call adds to the same book and the order of the files is that of
  // its chapters. The others begin at the second source, so index 1 belongs to sources[2]. With
  // --runOn the list is empty, as runOnParts has already brought the files in.
  for (const [index, file] of runOn ? [] : others.entries())
    appended.set(sources[index + 1] ?? "", await append(book, file, index + 1));
  numberDrawings(await book.part(MAIN));
  // Waits until all the text is in the book, so that the contents can list the headings of every
  // file. A field such as TOC \b Lakes \h is turned down by isOfAll, while TOC \o "1-3" passes.
  const { isFilled, lacksHeadings, pageNumbers } = await fillContents(book, isOfAll);
  const written = await writeOutput(output, await book.save());
  noteSources(output, sources);
  return {
    ...written,
    words: await wordsIn(book),
    ...(lacksHeadings && { contents: NO_HEADINGS_YET }),
    ...(isFilled && { note: CONTENTS_TO_RENEW }),
    ...(isFilled && appended.size > 0 && { firstInContents: await firstInContents(book, appended) }),
    ...(pageNumbers && { pageNumbers }),
    ...(onOtherPaper.length > 0 && {
      paperChanged: { to: paper, files: shortList(onOtherPaper), note: PAPER_CHANGED },
    }),
    ...counted,
    ...toldComments(comments),
  };
});

/** Each file's table of contents was made from its own chapters. With "\\b", it is to list no others. */
const isOfAll = ({ instruction }: Field) => !/\\b\s/.test(instruction);
