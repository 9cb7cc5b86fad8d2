/* Comments as Word keeps them: their texts in one part, who answers whom in another, and their places in the text. */
import { readFile } from "node:fs/promises";
import type { Document, Element } from "@xmldom/xmldom";
import * as z from "zod";
import { noteSameText } from "../made-files.ts";
import { officeCommand, readJson, refusal, writeChanged } from "../office-call.ts";
import { elementLike, elementsIn, OfficePackage, remove } from "../office-package.ts";
import { addLink, declareType, linksOf, targetOf } from "../package-links.ts";
import { linesOfParagraph, nearest, paragraphsIn } from "../templates/paragraphs.ts";
import { phraseFinder } from "../templates/phrases.ts";
import { dateInWord, runsAt } from "../templates/tracked-changes.ts";
import { textIn } from "./clause-numbers.ts";
import { fieldsIn } from "./fields.ts";
import { NamedFormulas } from "./named-formulas.ts";
import { linesOfContents } from "./places.ts";

const MAIN = "word/document.xml";
const WORD = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";
const WORD_2010 = "http://schemas.microsoft.com/office/word/2010/wordml";
const WORD_2012 = "http://schemas.microsoft.com/office/word/2012/wordml";
const COMPATIBILITY = "http://schemas.openxmlformats.org/markup-compatibility/2006";
const NAMESPACES = "http://www.w3.org/2000/xmlns/";
const TYPES = "application/vnd.openxmlformats-officedocument.wordprocessingml";
/**
 * The keys also make the default file name and the end of the content type: commentsExtended gives
 * word/commentsExtended.xml. Renaming one changes what is written.
 */
const PARTS = {
  comments: {
    root: "w:comments",
    link: "http://schemas.openxmlformats.org/officeDocument/2006/relationships/comments",
  },
  commentsExtended: {
    root: "w15:commentsEx",
    link: "http://schemas.microsoft.com/office/2011/relationships/commentsExtended",
  },
} as const;

/**
 * The JSON may say 3 or "3". Both become "3", because numbers are compared with the text of w:id.
 */
const id = z.union([z.string(), z.number()]).transform(String);
/**
 * The objects are strict, so a request that mixes forms, such as one with both removed and answer,
 * fits none of them and is turned down before the file is opened.
 */
const requestsSchema = z
  .array(
    z.union([
      z.strictObject({ on: z.string().min(1), text: z.string().min(1) }),
      z.strictObject({ comment: id, removed: z.literal(true) }),
      z
        .strictObject({ comment: id, answer: z.string().min(1).optional(), resolved: z.boolean().optional() })
        .refine(({ answer, resolved }) => answer !== undefined || resolved !== undefined, {
          message: "expected an answer or resolved",
        }),
    ]),
  )
  .min(1);

/** Answers, resolves and removes the comments of a Word file, and puts new ones beside phrases of its text. */
export const commentDocument = officeCommand(
  ["FILE.docx COMMENTS.json OUTPUT.docx --author NAME"],
  async (call) => {
    const source = call.input(".docx");
    const requests = await readJson(call.input(), requestsSchema);
    const output = call.outputOf(source, ".docx");
    const { author = "" } = call.options;
    // Only what puts new words into the file needs a name. Resolving and removing work without an
    // author.
    if (!author && requests.some((one) => "on" in one || "answer" in one)) throw call.misuse();
    const former = await readFile(source);
    const file = await OfficePackage.open(former, source);
    const comments = new Comments(
      await file.part(MAIN),
      await partOf(file, "comments"),
      await partOf(file, "commentsExtended"),
      author,
    );
    // All requests work on the same trees in memory, so a later one sees what an earlier one did.
    // Saving comes after the loop, so a refusal halfway leaves the output unwritten.
    for (const one of requests)
      if ("on" in one) comments.add(one.on, one.text);
      else
        for (const comment of comments.copiesOf(one.comment))
          if ("removed" in one) comments.remove(comment);
          else {
            // An answer enters its thread as not resolved. Resolving comes second so that it
            // covers the new answer too.
            if (one.answer) comments.answer(comment, one.answer);
            if (one.resolved !== undefined) comments.resolve(comment, one.resolved);
          }
    const content = await file.save();
    const written = await writeChanged(output, content, { file: source, content: former });
    noteSameText(output, content, former);
    // Answers are comments as well and are counted here.
    return { ...written, comments: comments.count };
  },
);

/**
 * Looks the part up by the type of its link from the main text, as its name may differ from file
 * to file, and makes an empty one with content type and link where there is none.
 */
async function partOf(file: OfficePackage, kind: keyof typeof PARTS): Promise<Document> {
  const { root, link: type } = PARTS[kind];
  const link = elementsIn(await linksOf(file, MAIN), "Relationship").find(
    (one) => one.getAttribute("Type") === type,
  );
  const name = link ? targetOf(MAIN, link) : `word/${kind}.xml`;
  if (!file.has(name)) {
    file.write(name, `<${root} xmlns:w="${WORD}" xmlns:w15="${WORD_2012}"/>`);
    await declareType(file, name, `${TYPES}.${kind}+xml`);
    // Where a link names a part that is absent, the part is made under that name, and a second
    // link of the same type would be one too many.
    if (!link) await addLink(file, MAIN, { type, target: `${kind}.xml` });
  }
  const part = await file.part(name);
  const { documentElement } = part;
  if (documentElement) nameNewerWords(documentElement);
  return part;
}

/** A Word that is older than these words passes over them only when they are named so. */
function nameNewerWords(root: Element): void {
  const newer = { w14: WORD_2010, w15: WORD_2012 };
  for (const [prefix, namespace] of Object.entries({ mc: COMPATIBILITY, ...newer }))
    if (!root.hasAttribute(`xmlns:${prefix}`)) root.setAttributeNS(NAMESPACES, `xmlns:${prefix}`, namespace);
  // What is already listed stays, and nothing is listed twice: "w14 wp14" becomes "w14 wp14 w15".
  // Each prefix in this list must be declared on the element, which is why the declarations come
  // first.
  const known = (root.getAttribute("mc:Ignorable") ?? "").split(" ").filter(Boolean);
  root.setAttributeNS(
    COMPATIBILITY,
    "mc:Ignorable",
    [...new Set([...known, ...Object.keys(newer)])].join(" "),
  );
}

/**
 * Keeps three trees in step: the bodies of the comments, their entries in the threads, and their
 * marks in the text. Marks and bodies are joined by w:id, bodies and entries by the w14:paraId of
 * the last paragraph of the body. Methods change the trees in place, and the caller saves them.
 */
class Comments {
  readonly #text: Document;
  readonly #comments: Element;
  readonly #threads: Element;
  readonly #author: string;

  constructor(text: Document, comments: Document, threads: Document, author: string) {
    this.#text = text;
    this.#comments = comments.documentElement as Element;
    this.#threads = threads.documentElement as Element;
    this.#author = author;
  }

  get count(): number {
    return this.#all().length;
  }

  add(phrase: string, text: string): void {
    // Word writes these anew, from the headings and captions.
    const lists = linesOfContents(fieldsIn(this.#text));
    const paragraphs = paragraphsIn(this.#text).filter((one) => !lists.has(one));
    const formulas = new NamedFormulas();
    // The search uses the phrases that open hands back, which need not be spelled as the request
    // was. The formulas are closed again once the marks stand.
    const find = phraseFinder(Object.keys(formulas.open(paragraphs, { [phrase]: "" })));
    // Each paragraph is searched by itself, so a phrase that runs over the end of one is not
    // found.
    const places = paragraphs.flatMap((paragraph) =>
      find(linesOfParagraph(paragraph)).map((place) => ({ paragraph, ...place })),
    );
    const [place] = places;
    // Exactly one place will do. None gives TEXT_NOT_FOUND, two or more give
    // STANDS_MORE_THAN_ONCE, as the comment could belong to any of them.
    if (!place || places.length > 1)
      throw refusal(
        place ? "STANDS_MORE_THAN_ONCE" : "TEXT_NOT_FOUND",
        `Nothing was written. "${phrase}" stands ${places.length} times in the text. Name words of one paragraph that stand there once; deleted text takes no comment.`,
      );
    // The last argument is a length: a phrase from 4 to 9 asks for 5 characters. First and last
    // are the same run when the phrase lies within one.
    const runs = runsAt(place.paragraph, place.start, place.end - place.start);
    const [first, last] = [runs[0], runs.at(-1)];
    const number = this.#write(text, null);
    first?.parentNode?.insertBefore(this.#mark(first, "commentRangeStart", number), first);
    if (last) this.#endAfter(last, number);
    formulas.close([this.#text]);
  }

  /**
   * What has moved in tracked changes stands there twice with its comments, until somebody decides which stays. An answer in one
   * place alone would go with that.
   */
  copiesOf(id: string): string[] {
    const asked = this.#find(id);
    const [own] = this.#placesOf(id);
    // A copy has the same author, date and text, and stands in a paragraph of the opposite state:
    // one keeps words when all changes are accepted, the other does not. Two equal comments in
    // paragraphs that both stay are therefore two comments, and only the one asked for is changed.
    const isCopy = (other: Element) =>
      ["w:author", "w:date"].every((name) => other.getAttribute(name) === asked.getAttribute(name)) &&
      other.textContent === asked.textContent &&
      this.#placesOf(numberOf(other)).some((place) => own && isLeft(place) !== isLeft(own));
    return [id, ...this.#all().filter(isCopy).map(numberOf)];
  }

  /**
   * Gives the paragraphs that hold the reference of a comment. A reference outside any paragraph
   * is passed over.
   */
  #placesOf = (id: string) =>
    elementsIn(this.#text, "commentReference").flatMap((one) =>
      numberOf(one) === id ? (nearest(one, ["p"]) ?? []) : [],
    );

  answer(id: string, text: string): void {
    const asked = this.#find(id);
    // The body and its thread entry come first, since they yield the number that the marks carry.
    const number = this.#write(text, this.#threadOf(asked));
    const marks = (name: string) => elementsIn(this.#text, name).filter((one) => numberOf(one) === id);
    const [start] = marks("commentRangeStart");
    // The new start goes right behind that of the comment answered, so both cover the same words.
    start?.parentNode?.insertBefore(this.#mark(start, "commentRangeStart", number), start.nextSibling);
    const [reference] = marks("commentReference");
    const run = reference && nearest(reference, ["r"]);
    // A comment may sit at a point, with a reference but no range. Its answer then gets no end of
    // a range either, which would have no start.
    if (run) this.#endAfter(run, number, Boolean(start));
  }

  /** Word shows a conversation as resolved, never one of its comments. */
  resolve(id: string, isResolved: boolean): void {
    const thread = this.#threadOf(this.#find(id));
    // The first comment matches by its own paraId and its answers by paraIdParent, so the whole
    // conversation changes together, whichever of its comments was named.
    for (const one of elementsIn(this.#threads, "commentEx"))
      if ([one.getAttribute("w15:paraId"), one.getAttribute("w15:paraIdParent")].includes(thread))
        one.setAttributeNS(WORD_2012, "w15:done", isResolved ? "1" : "0");
  }

  /** With its answers, which say what it was about. */
  remove(id: string): void {
    const asked = this.#find(id);
    // Null where the paragraph has no paraId. Then no entry matches, and only the comment itself
    // and its marks go.
    const thread = lastParagraphOf(asked);
    const entries = elementsIn(this.#threads, "commentEx").filter(
      (one) => thread && ["w15:paraId", "w15:paraIdParent"].some((name) => one.getAttribute(name) === thread),
    );
    const known = new Set(entries.map((one) => one.getAttribute("w15:paraId")));
    // For a first comment the entries include its answers, so these go too. An answer is no one's
    // parent, so removing it leaves the rest of the conversation.
    const gone = this.#all().filter((one) => one === asked || known.has(lastParagraphOf(one)));
    const numbers = new Set(gone.map(numberOf));
    const marks = ["commentRangeStart", "commentRangeEnd", "commentReference"].flatMap((name) =>
      elementsIn(this.#text, name),
    );
    // This calls the imported function, not the method it stands in. All is gathered before
    // anything is taken out.
    remove(...entries, ...gone, ...marks.filter((one) => numbers.has(numberOf(one))));
  }

  #all = () => elementsIn(this.#comments, "comment");

  #find(id: string): Element {
    const found = this.#all().find((one) => numberOf(one) === id);
    if (found) return found;
    // The refusal lists the comments there are, each cut to 80 characters, so that the caller can
    // pick the right number.
    const comments = this.#all().map((one) => ({
      comment: numberOf(one),
      text: one.textContent?.slice(0, 80),
    }));
    throw refusal("NO_SUCH_COMMENT", `Nothing was written. There is no comment ${id}.`, { comments });
  }

  /** A comment is known by its last paragraph, and all answers belong to the first comment. */
  #threadOf(comment: Element): string {
    const paragraph = elementsIn(comment, "p").at(-1);
    // Comments may lack a paraId or an entry in the threads. Both are made up for here, so asking
    // for a thread can change the file.
    const own = paragraph?.getAttribute("w14:paraId") || this.#newParagraphId();
    paragraph?.setAttributeNS(WORD_2010, "w14:paraId", own);
    const entry = elementsIn(this.#threads, "commentEx").find(
      (one) => one.getAttribute("w15:paraId") === own,
    );
    if (!entry) this.#enter(own, null);
    // For a comment whose entry has the parent 1000000A, this is 1000000A and not its own id. So
    // an answer to an answer hangs on the first comment, and threads stay one level deep.
    return entry?.getAttribute("w15:paraIdParent") || own;
  }

  /**
   * Only answers get a paraIdParent. An entry without one starts a conversation.
   */
  #enter(paragraph: string, thread: string | null): void {
    const entry = this.#threads.ownerDocument?.createElementNS(WORD_2012, "w15:commentEx") as Element;
    entry.setAttributeNS(WORD_2012, "w15:paraId", paragraph);
    if (thread) entry.setAttributeNS(WORD_2012, "w15:paraIdParent", thread);
    entry.setAttributeNS(WORD_2012, "w15:done", "0");
    this.#threads.appendChild(entry);
  }

  #newParagraphId(): string {
    // One above the highest id in the text and the comments, with missing or unreadable ones
    // counted as 0. The search starts from 10000000, so a file without ids begins with 10000001.
    // Above 7FFFFFFF the remainder is 0, which is replaced by 1.
    const taken = [this.#text, this.#comments].flatMap((part) =>
      elementsIn(part, "p").map((one) => Number.parseInt(one.getAttribute("w14:paraId") ?? "0", 16) || 0),
    );
    // Word allows no higher ones.
    const next = (taken.reduce((most, one) => Math.max(most, one), 0x10000000) + 1) % 0x80000000 || 1;
    // An id has eight hexadecimal digits, so 1 is written as 00000001.
    return next.toString(16).toUpperCase().padStart(8, "0");
  }

  #write(text: string, thread: string | null): string {
    // One above the highest number: 0 and 3 give 4. The -1 makes the first comment of an empty
    // part number 0.
    const number = String(Math.max(-1, ...this.#all().map((one) => Number(numberOf(one)) || 0)) + 1);
    const word = (name: string, content = "") => {
      const element = this.#comments.ownerDocument?.createElementNS(WORD, `w:${name}`) as Element;
      element.textContent = content;
      return element;
    };
    const comment = word("comment");
    // Takes each letter that has no letter before it, in any script: "Legal Team" gives LT, and a
    // hyphen starts a new word too.
    const initials = (this.#author.match(/(?<!\p{L})\p{L}/gu) ?? []).join("");
    for (const [name, value] of Object.entries({
      id: number,
      author: this.#author,
      date: dateInWord(new Date()),
      initials,
    }))
      comment.setAttributeNS(WORD, `w:${name}`, value);
    this.#comments.appendChild(comment);
    // Each line becomes a paragraph. It is attached before it gets its id, and the id is set
    // before the next line is handled, so "a" and "b" on two lines get different ids.
    for (const line of text.split("\n")) {
      const [paragraph, run, words] = [word("p"), word("r"), word("t", line)];
      // Without this, blanks at the beginning or end of a line could be lost.
      words.setAttribute("xml:space", "preserve");
      run.appendChild(words);
      paragraph.appendChild(run);
      comment.appendChild(paragraph);
      paragraph.setAttributeNS(WORD_2010, "w14:paraId", this.#newParagraphId());
    }
    // The entry names the last paragraph, the one by which a comment is known. Ids of the
    // paragraphs above it join nothing.
    this.#enter(elementsIn(comment, "p").at(-1)?.getAttribute("w14:paraId") ?? "", thread);
    return number;
  }

  #mark(beside: Element, name: string, number: string): Element {
    const mark = elementLike(beside, name);
    mark.setAttributeNS(WORD, "w:id", number);
    return mark;
  }

  /**
   * Puts the reference into a run of its own behind the given run, then the end of the range
   * between the two. The order becomes run, commentRangeEnd, reference.
   */
  #endAfter(run: Element, number: string, hasRange = true): void {
    const reference = elementLike(run, "r");
    reference.appendChild(this.#mark(run, "commentReference", number));
    run.parentNode?.insertBefore(reference, run.nextSibling);
    if (hasRange) run.parentNode?.insertBefore(this.#mark(run, "commentRangeEnd", number), reference);
  }
}

/**
 * A missing and an empty id both give null, so callers need one test for "has no id".
 */
const lastParagraphOf = (comment: Element) =>
  elementsIn(comment, "p").at(-1)?.getAttribute("w14:paraId") || null;

/** The last paragraph of a text keeps its end when all its words are struck out. */
const isLeft = (paragraph: Element) => textIn("all accepted", paragraph).trim() !== "";

const numberOf = (element: Element) => element.getAttribute("w:id") ?? "";
