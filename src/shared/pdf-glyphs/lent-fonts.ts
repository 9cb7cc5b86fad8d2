/*
 * A document need not hold the fonts of its text. The library then writes it in a font that the machine is to have, and a
 * canvas outside a browser takes no other one for what that lacks: each sign becomes an empty box.
 */

interface TextContext {
  font: string;
  lang: string;
  clearRect(x: number, y: number, width: number, height: number): void;
  getImageData(x: number, y: number, width: number, height: number): { readonly data: Uint8ClampedArray };
  fillText(text: string, x: number, y: number): void;
  strokeText(text: string, x: number, y: number): void;
  measureText(text: string): unknown;
}

/** What is used of the library that draws, which the caller loads. */
export interface CanvasLibrary {
  createCanvas(width: number, height: number): { getContext(kind: "2d"): TextContext };
  readonly GlobalFonts: {
    readonly families: readonly { readonly family: string }[];
    loadSystemFonts(): unknown;
    registerFromPath(file: string, name: string): unknown;
  };
}

interface CanvasFactory {
  create(width: number, height: number): { readonly context: TextContext };
}

/** Nothing is drawn for these, so that nobody misses them. */
const UNSEEN = /^[\p{Z}\p{Cc}\p{Default_Ignorable_Code_Point}]*$/u;
export const isUnseen = (text: string): boolean => UNSEEN.test(text);

/** No font has it, since it will never be a sign. */
const NO_SIGN = "\u{10ffff}";
const PROBE_PIXELS = 32;
const PROBE_FONT_PIXELS = 20;
const CJK_FONT = "Tovix CJK";
/** Else a font for several languages writes Chinese signs as in Japan. */
const LANGUAGE = "zh-CN";

/**
 * Writes on all canvases of a document with the machine's fonts what its own font can't show. Answers the signs that none
 * of them has: the set grows as pages are drawn.
 */
export function lendFonts(factory: object, library: CanvasLibrary, cjkFontFile = ""): ReadonlySet<string> {
  const missing = new Set<string>();
  const familiesFor = chooser(library, cjkFontFile);
  const canvases = factory as CanvasFactory;
  const create = canvases.create.bind(canvases);
  canvases.create = (width, height) => {
    const made = create(width, height);
    const { context } = made;
    const withFont = <Place extends unknown[], Result>(write: (text: string, ...place: Place) => Result) => {
      const bound = write.bind(context);
      return (text: string, ...place: Place): Result => {
        const own = context.font;
        const [, size = "", family = ""] = /^(.*?px )(.*)$/.exec(own) ?? [];
        const families = familiesFor(family, text);
        if (!families) missing.add(text);
        if (!families || families === family) return bound(text, ...place);
        context.lang = LANGUAGE;
        context.font = size + families;
        const result = bound(text, ...place);
        context.font = own;
        return result;
      };
    };
    context.fillText = withFont(context.fillText);
    context.strokeText = withFont(context.strokeText);
    context.measureText = withFont(context.measureText);
    return made;
  };
  return missing;
}

/** Answers the first families that have a sign, beginning with those that the page names. */
function chooser({ createCanvas, GlobalFonts }: CanvasLibrary, cjkFontFile: string) {
  const chosen = new Map<string, string | undefined>();
  const boxes = new Map<string, Uint8ClampedArray>();
  let probe: TextContext | undefined;
  const drawn = (families: string, text: string): Uint8ClampedArray => {
    probe ??= createCanvas(PROBE_PIXELS, PROBE_PIXELS).getContext("2d");
    probe.clearRect(0, 0, PROBE_PIXELS, PROBE_PIXELS);
    probe.font = `${PROBE_FONT_PIXELS}px ${families}`;
    probe.fillText(text, 0, PROBE_FONT_PIXELS);
    return probe.getImageData(0, 0, PROBE_PIXELS, PROBE_PIXELS).data;
  };
  const has = (families: string, text: string): boolean => {
    const box = boxes.get(families) ?? drawn(families, NO_SIGN);
    boxes.set(families, box);
    return drawn(families, text).some((value, index) => value !== box[index]);
  };
  let ofMachine = "";
  const allOfMachine = () => {
    if (!ofMachine) GlobalFonts.loadSystemFonts();
    ofMachine ||= GlobalFonts.families.map(({ family }) => JSON.stringify(family)).join();
    return ofMachine;
  };
  if (cjkFontFile) GlobalFonts.registerFromPath(cjkFontFile, CJK_FONT);
  const choose = (own: string, text: string): string | undefined => {
    if (has(own, text)) return own;
    return [`"${CJK_FONT}"`, allOfMachine()].find((families) => has(families, text));
  };
  return (own: string, text: string): string | undefined => {
    if (isUnseen(text)) return own;
    const key = `${own} ${text}`;
    if (!chosen.has(key)) chosen.set(key, choose(own, text));
    return chosen.get(key);
  };
}
