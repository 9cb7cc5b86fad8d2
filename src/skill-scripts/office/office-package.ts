/* Word, Excel and PowerPoint files are zip archives of XML parts. Editing the parts keeps all that libraries drop. */
import { createDecipheriv, createHash } from "node:crypto";
import { DOMParser, type Document, type Element, type Node, XMLSerializer } from "@xmldom/xmldom";
import JSZip from "jszip";
import { PASSWORD_TEXT_VARIABLE } from "../../shared/locked-files/index.ts";
import { openedOfficeFile } from "../../shared/locked-office/index.ts";
import { lockedPackage } from "./locked-package.ts";
import { extensionOf, refusal } from "./office-call.ts";

export const PACKAGE_EXTENSIONS = [".docx", ".xlsx", ".pptx"];

/** With what an Office program makes of them when they are opened. */
export const TEMPLATES = new Map([
  [".dotx", ".docx"],
  [".potx", ".pptx"],
  [".xltx", ".xlsx"],
]);

export const extensionOfDocument = (file: string) => TEMPLATES.get(extensionOf(file)) ?? extensionOf(file);

/** What a password locks is wrapped into another kind of file, under this name. */
const LOCKED_PART = Buffer.from("EncryptedPackage", "utf16le");
const TYPES = "[Content_Types].xml";
const MAIN_KINDS = new Map([
  ["wordprocessing", "document"],
  ["presentation", "presentation"],
  ["spreadsheet", "sheet"],
]);

export class OfficePackage {
  /** Without its lock. */
  readonly content: Uint8Array;
  readonly #zip: JSZip;
  readonly #password: string;
  readonly #parts = new Map<string, Document>();
  /** As the archive has them. Unpacking a large sheet takes seconds, and it is read several times. */
  readonly #texts = new Map<string, string>();

  private constructor(zip: JSZip, content: Uint8Array, password: string) {
    this.#zip = zip;
    this.content = content;
    this.#password = password;
  }

  /** What is locked opens with the password that the user has written, and `save` locks it again. */
  static async open(content: Uint8Array, name: string): Promise<OfficePackage> {
    const read = async (opened: Uint8Array, password = "") => {
      const zip = await JSZip.loadAsync(opened).catch(() => null);
      return zip?.file(TYPES) ? new OfficePackage(zip, opened, password) : null;
    };
    let file = await read(content);
    if (!file && Buffer.from(content).includes(LOCKED_PART)) {
      const passwordText = process.env[PASSWORD_TEXT_VARIABLE];
      const opened = openedOfficeFile(content, passwordText, { createDecipheriv, createHash });
      if (!opened.ok) throw refusal("LOCKED", `${name}: ${opened.message}`);
      file = await read(opened.content, opened.password);
    }
    if (file) return file;
    throw refusal("DAMAGED", `${name} is no Office file, or it is damaged.`);
  }

  /** With the changes that were made to the `part`. */
  async text(name: string): Promise<string> {
    const part = this.#parts.get(name);
    if (part) return textOf(part);
    // The archive's own way from bytes to text takes many times as long.
    const text = this.#texts.get(name) ?? new TextDecoder().decode(await this.bytes(name));
    this.#texts.set(name, text);
    return text;
  }

  async bytes(name: string): Promise<Uint8Array> {
    const content = await this.#zip.file(name)?.async("uint8array");
    if (!content) throw refusal("DAMAGED", `The part ${name} is missing.`);
    return content;
  }

  write(name: string, content: string | Uint8Array): void {
    this.#parts.delete(name);
    if (typeof content === "string") this.#texts.set(name, content);
    else this.#texts.delete(name);
    this.#zip.file(name, Buffer.from(content), { createFolders: false });
  }

  drop(name: string): void {
    this.#parts.delete(name);
    this.#texts.delete(name);
    this.#zip.remove(name);
  }

  has(name: string): boolean {
    return this.#zip.file(name) !== null;
  }

  names(pattern: RegExp): string[] {
    return this.#zip.file(pattern).map(({ name }) => name);
  }

  /** Changes to it are in the next `save`. */
  async part(name: string): Promise<Document> {
    const known = this.#parts.get(name);
    if (known) return known;
    const part = new DOMParser().parseFromString(await this.text(name), "text/xml");
    this.#parts.set(name, part);
    this.#texts.delete(name);
    return part;
  }

  /** Packing a large sheet takes seconds, which a file that one program reads once does not need, nor a lock. */
  async save({ isPacked = true } = {}): Promise<Buffer> {
    for (const [name, part] of this.#parts) this.#zip.file(name, textOf(part), { createFolders: false });
    const types = await this.text(TYPES);
    // Word refuses a document that says it is a template.
    const ofDocument = types.replace(
      /(\b(\w+)ml\.)template(?=\.main\+xml)/g,
      (_, head: string, kind: string) => head + (MAIN_KINDS.get(kind) ?? "template"),
    );
    if (ofDocument !== types) this.write(TYPES, ofDocument);
    const compression = isPacked ? "DEFLATE" : "STORE";
    const content = await this.#zip.generateAsync({ type: "nodebuffer", compression });
    return isPacked && this.#password ? Buffer.from(lockedPackage(content, this.#password)) : content;
  }
}

const textOf = (part: Document): string => new XMLSerializer().serializeToString(part);

/** By the name without its prefix, which each writer chooses for itself. */
export function elementsIn(parent: Document | Element, name: string): Element[] {
  // The library's own list is a live one, and copies itself: a long document took a third longer.
  const found: Element[] = [];
  const search = ({ firstChild }: Node) => {
    for (let node = firstChild; node; node = node.nextSibling) {
      if (node.nodeType !== node.ELEMENT_NODE) continue;
      if (name === "*" || node.localName === name) found.push(node as Element);
      search(node);
    }
  };
  search(parent);
  return found;
}

/** An element of the same vocabulary as `sibling`, not yet in the document. */
export function elementLike(sibling: Element, name: string, text = ""): Element {
  const prefixed = sibling.prefix ? `${sibling.prefix}:${name}` : name;
  const element = (sibling.ownerDocument as Document).createElementNS(sibling.namespaceURI, prefixed);
  element.textContent = text;
  return element;
}

export function remove(...elements: Element[]): void {
  for (const element of elements) element.parentNode?.removeChild(element);
}

export function clear(element: Element): void {
  while (element.firstChild) element.removeChild(element.firstChild);
}
