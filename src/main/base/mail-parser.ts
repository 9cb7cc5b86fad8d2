import { type Duplex, Transform } from "node:stream";
import { type AttachmentStream, type Headers, MailParser } from "mailparser";
import { spellCorrespondents } from "../../shared/addresses/index.ts";
import { mailTime } from "../../shared/calendar/index.ts";
import { declaredCharset, decodeMail } from "../../shared/charsets/index.ts";
import { fieldsOf, recordsOf, textOf } from "../../shared/values/index.ts";

/** What the library does for each part of a message. Its types leave it out. */
interface Insides {
  decoder: { decodeStream(charset: string): Duplex & { supported?: boolean } };
  createNode(part: Part): { readonly headers: Headers; charset?: string };
  /** For the HTML of a message that has text beside it. */
  textToHtml(text: string): string;
  readonly tree: TextNode;
  readonly hasHtml: boolean;
}

interface TextNode {
  readonly headers?: Headers;
  readonly contentType: string;
  readonly textContent?: string;
  readonly children: TextNode[];
}

interface Part {
  readonly charset: string | false;
  readonly headers: { getList(): { readonly key: string; line: string }[] };
  filename: string | false;
}

/**
 * Reads a message as it arrives. The library would take a charset as it is declared, and a date that it can't read for the
 * present time. Here the bytes decide, and such a date stays as it is written. With `textAsHtml`, the HTML has also the pieces of text
 * that stand beside it.
 */
export function createMailParser(textAsHtml?: (text: string) => string): MailParser {
  const parser = new MailParser({
    ...{ skipHtmlToText: true, skipTextToHtml: true, skipTextLinks: true },
    formatDateString: (date: unknown) => (date instanceof Date ? date.toUTCString() : String(date)),
  });
  const insides = parser as unknown as Insides;
  const { createNode, decoder } = insides;
  if (textAsHtml) insides.textToHtml = textAsHtml;
  const declaredBefore: string[] = [];
  insides.createNode = (part) => {
    const { charset } = part;
    const lines = part.headers.getList();
    declaredBefore.push(...lines.flatMap(({ line }) => scriptsIn(line)));
    const declarations = [...(charset ? [`charset=${charset}`] : []), ...declaredBefore];
    for (const one of lines) one.line = inUtf8(one.line, declarations);

    const node = createNode.call(parser, part);
    const parameters = (name: string) => fieldsOf(fieldsOf(node.headers.get(name)).params);
    part.filename =
      textOf(parameters("content-disposition").filename) || textOf(parameters("content-type").name);
    const date = lines.find(({ key }) => key === "date")?.line.replace(/^[^:]*:\s*/, "");
    if (date && !mailTime(date)) node.headers.set("date", date);
    // For ASCII and UTF-8 the library would not ask for a decoder.
    node.charset = "as its bytes tell";
    insides.decoder = {
      decodeStream() {
        const other = charset && !isKnown(charset) ? decoder.decodeStream(charset) : null;
        return other?.supported ? other : textOfBytes(declarations);
      },
    };
    return node;
  };
  return parser;
}

/** Phones send a text in pieces, with photos between them, and the library joins the pieces. This writes something where `part` stands. */
export function writeInPlace(parser: MailParser, part: AttachmentStream, text: string): void {
  const insides = parser as unknown as Insides;
  const nodesOf = (node: TextNode): TextNode[] => [node, ...node.children.flatMap(nodesOf)];
  const node = nodesOf(insides.tree).find(({ headers }) => headers === part.headers);
  node?.children.push({
    // The first piece of HTML may be still to come.
    get contentType() {
      return insides.hasHtml ? "text/html" : "text/plain";
    },
    textContent: text,
    children: [],
  });
}

/** Those whom a header such as `To` names, also in a group. */
export function correspondentsIn(headers: Headers, header: string): string {
  const people = [headers.get(header)]
    .flat()
    .flatMap((list) => recordsOf(fieldsOf(list).value))
    .flatMap((entry) => (entry.group ? recordsOf(entry.group) : [entry]));
  return spellCorrespondents(
    people.map(({ name, address }) => ({ name: textOf(name), address: textOf(address) })),
  );
}

/**
 * A part or header without a charset mostly has that of the others. Only one that tells the script helps: programs name
 * the western one without having chosen it.
 */
const scriptsIn = (line: string): string[] =>
  [...line.matchAll(/(?:charset\s*=\s*["']?|=\?)([\w-]+)/gi)]
    .map(([, charset]) => `charset=${charset}`)
    .filter((declaration) => declaredCharset([declaration]) !== "windows-1252");

/** The library holds a header as one sign for each byte. */
const inUtf8 = (line: string, declarations: readonly string[]): string =>
  /[^\0-\x7f]/.test(line)
    ? Buffer.from(decodeMail(Buffer.from(line, "latin1"), declarations)).toString("latin1")
    : line;

function isKnown(charset: string): boolean {
  try {
    return Boolean(new TextDecoder(charset));
  } catch {
    return false;
  }
}

function textOfBytes(declarations: readonly string[]): Transform {
  const pieces: Buffer[] = [];
  return new Transform({
    transform(piece: Buffer, _encoding, done) {
      pieces.push(piece);
      done();
    },
    flush: (done) => done(null, decodeMail(Buffer.concat(pieces), declarations)),
  });
}
