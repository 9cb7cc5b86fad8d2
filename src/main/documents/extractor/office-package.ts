import path from "node:path";
import { Readable } from "node:stream";
import { withZipArchive, type ZipArchive, type ZipEntry } from "../../base/zip-archive.ts";
import { attribute, streamElements, type XmlElement } from "./xml.ts";

/** For all that is read of one file. The zip reader holds each entry to the size that it declares. */
export const MAX_INFLATED_BYTES = 256 * 1024 * 1024;
export const MAX_PARTS = 100_000;

export interface Relation {
  readonly id: string;
  /** The last word of its type: "slide", "styles". */
  readonly type: string;
  readonly part: string;
}

/** The zip container of a Word, Excel or PowerPoint file. */
export class OfficePackage {
  /** Office ignores the case of a part's name. */
  readonly #entries: ReadonlyMap<string, ZipEntry>;
  readonly #inflated = new Set<ZipEntry>();
  #inflatedBytes = 0;
  /** Those that were read as they are, such as photos. */
  readonly #taken = new Set<ZipEntry>();
  #takenBytes = 0;

  private constructor(archive: ZipArchive) {
    this.#entries = new Map([...archive].map(([name, entry]) => [name.toLowerCase(), entry]));
  }

  /** `read` gets the name of the part that holds the document itself. */
  static async read<Result>(
    file: string | Buffer,
    read: (office: OfficePackage, mainPart: string) => Promise<Result>,
  ): Promise<Result> {
    return withZipArchive(file, MAX_PARTS, async (archive) => {
      const office = new OfficePackage(archive);
      const mainPart = await office.related("", "officeDocument");
      if (!office.#entries.has(mainPart.toLowerCase())) throw new Error("The file holds no document.");
      return read(office, mainPart);
    });
  }

  /** As the file spells them. */
  names(pattern: RegExp): string[] {
    return Array.from(this.#entries.values(), ({ name }) => name).filter((name) => pattern.test(name));
  }

  /** Null for a part that is missing or damaged, or for which there is no room any more. */
  async bytes(part: string): Promise<Buffer | null> {
    const entry = this.#entries.get(part.toLowerCase());
    if (!entry) return null;
    if (!this.#taken.has(entry)) {
      if (this.#takenBytes + entry.declaredBytes > MAX_INFLATED_BYTES) return null;
      this.#takenBytes += entry.declaredBytes;
      this.#taken.add(entry);
    }
    return await entry.read().catch(() => null);
  }

  /** A part that is missing has no elements. */
  async eachElement(
    part: string,
    name: string | readonly string[],
    visit: (element: XmlElement) => void,
  ): Promise<void> {
    const entry = this.#entries.get(part.toLowerCase());
    if (!entry) return;
    if (!this.#inflated.has(entry)) this.#inflatedBytes += entry.declaredBytes;
    this.#inflated.add(entry);
    if (this.#inflatedBytes > MAX_INFLATED_BYTES)
      throw new RangeError("The file unpacks to more than 256 MiB.");
    const stream = Readable.from(entry.pieces(), { objectMode: false });
    await streamElements(stream.setEncoding("utf8"), name, visit);
  }

  async elements(part: string, name: string): Promise<XmlElement[]> {
    const found: XmlElement[] = [];
    await this.eachElement(part, name, (element) => found.push(element));
    return found;
  }

  /** Of all the parts of that type which `part` refers to. */
  async relatedElements(part: string, type: string, name: string): Promise<XmlElement[]> {
    const found: XmlElement[] = [];
    for (const relation of await this.relations(part))
      if (relation.type === type)
        await this.eachElement(relation.part, name, (element) => found.push(element));
    return found;
  }

  async relations(part: string): Promise<Relation[]> {
    const { dir, base } = path.posix.parse(part);
    const listed = await this.elements(path.posix.join(dir, "_rels", `${base}.rels`), "Relationship");
    return listed.map((relation) => ({
      id: attribute(relation, "Id"),
      type: path.posix.basename(attribute(relation, "Type")),
      part: path.posix.resolve("/", dir, attribute(relation, "Target")).slice(1),
    }));
  }

  /** The first part of that type which `part` refers to; empty without one. */
  async related(part: string, type: string): Promise<string> {
    return (await this.relations(part)).find((relation) => relation.type === type)?.part ?? "";
  }
}
