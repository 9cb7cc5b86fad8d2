/* Words in a colour, as HTML writes them, in texts and in new wordings for old ones. */

/** The usual names. All others are written in digits, such as `#C00000`. */
const NAMED: Readonly<Record<string, string>> = {
  ...{ black: "000000", gray: "808080", grey: "808080", silver: "C0C0C0", white: "FFFFFF" },
  ...{ red: "FF0000", darkred: "8B0000", maroon: "800000", brown: "A52A2A", orange: "FFA500" },
  ...{ yellow: "FFFF00", olive: "808000", lime: "00FF00", green: "008000", darkgreen: "006400" },
  ...{ teal: "008080", aqua: "00FFFF", blue: "0000FF", darkblue: "00008B", navy: "000080" },
  ...{ purple: "800080", fuchsia: "FF00FF" },
};

export interface TagLook {
  /** Six hexadecimal digits. */
  readonly colour?: string;
  readonly bold?: boolean;
}

function digitsOf(colour: string): string | undefined {
  const [, short, long] = /^#(?:([\da-f]{3})|([\da-f]{6}))$/i.exec(colour) ?? [];
  return (long ?? short?.replace(/./g, "$&$&"))?.toUpperCase() ?? NAMED[colour.toLowerCase()];
}

function lookOfSetting(setting: string): TagLook | null {
  const [name = "", value = ""] = setting.split(":").map((part) => part.trim().toLowerCase());
  const colour = name === "color" ? digitsOf(value) : undefined;
  if (colour) return { colour };
  return name === "font-weight" && /^(?:bold|[6-9]00)$/.test(value) ? { bold: true } : null;
}

const STYLE = /\sstyle\s*=\s*(["'])(.*?)\1/is;

const settingsIn = (tag: string): string[] =>
  (STYLE.exec(tag)?.[2] ?? "").split(";").filter((setting) => setting.trim());

/** Of whole lines, whose tag may also say where they stand. */
export const lookOfLines = (tag: string): TagLook => Object.assign({}, ...settingsIn(tag).map(lookOfSetting));

/** Of `<span style="color:red">` and `<font color="red">`. Null for a tag that asks for more than can be set. */
export function lookOfTag(tag: string): TagLook | null {
  const [, colour] = /^<font\s+color\s*=\s*["']?([#\w]+)["']?\s*>$/i.exec(tag) ?? [];
  const isStyled = /^<(?:span|font)\s*>$/i.test(tag.replace(STYLE, ""));
  const looks = (colour ? [`color:${colour}`] : isStyled ? settingsIn(tag) : []).map(lookOfSetting);
  return looks.length && !looks.includes(null) ? Object.assign({}, ...looks) : null;
}
