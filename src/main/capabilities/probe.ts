import type { ReferencedFile } from "./types.ts";

const IS_LATIN = /^[a-z]/;

/** Keyword rules over one text, ignoring case. In a list of keywords "|" stands between them. */
export class Probe {
  readonly text: string;
  #lines: readonly string[] | undefined;

  constructor(text: string) {
    this.text = text.toLowerCase();
  }

  /** A keyword in Latin letters only where a word begins: "api" is no part of "capital". */
  has(keywords: string): boolean {
    return keywords.split("|").some((keyword) => {
      for (let at = this.text.indexOf(keyword); at >= 0; at = this.text.indexOf(keyword, at + 1))
        if (!IS_LATIN.test(keyword) || !IS_LATIN.test(this.text.slice(at - 1, at))) return true;
      return false;
    });
  }

  matches(pattern: RegExp): boolean {
    return pattern.test(this.text);
  }

  /** One of `first`, and later in the same line one of `then`. As a pattern this would take quadratic time. */
  hasInOrder(first: string, then: string): boolean {
    if (!this.has(first) || !this.has(then)) return false;
    this.#lines ??= this.text.split(/[\n\r\u2028\u2029]/);
    const [openers, closers] = [first.split("|"), then.split("|")];
    return this.#lines.some((line) =>
      openers.some((opener) => {
        const at = line.indexOf(opener);
        return at >= 0 && closers.some((closer) => line.includes(closer, at + opener.length));
      }),
    );
  }
}

const EXTENSIONS = {
  pdf: /\.pdf$/i,
  xlsx: /\.(?:xlsx|xlsm|xls|csv|tsv)$/i,
  pptx: /\.pptx?$/i,
  docx: /\.(?:docx|doc|rtf|odt)$/i,
  image: /\.(?:png|jpe?g|webp|bmp|tiff?|heic)$/i,
  media: /\.(?:mp4|mov|mkv|avi|webm|mp3|wav|m4a|aac|flac|ogg)$/i,
};

export type FileFacts = Readonly<Record<keyof typeof EXTENSIONS | "office", boolean>>;

/** Which kinds of files are attached. */
export function fileFacts(files: readonly ReferencedFile[] = []): FileFacts {
  const has = (kind: keyof typeof EXTENSIONS) =>
    files.some((file) => EXTENSIONS[kind].test(file.name || file.path || ""));
  const [xlsx, pptx, docx] = [has("xlsx"), has("pptx"), has("docx")];
  return {
    pdf: has("pdf"),
    xlsx,
    pptx,
    docx,
    image: has("image"),
    media: has("media"),
    office: xlsx || pptx || docx,
  };
}
