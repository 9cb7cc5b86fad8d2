import type { OfficePackage } from "./office-package.ts";
import { attribute, child, type XmlElement } from "./xml.ts";

/** "FFFF00" for what an element such as `fgColor` names. Empty for none. */
type ColourIn = (element: XmlElement | undefined) => string;

/** What Excel 97 had. Workbooks from then name colours by their numbers. */
const OLD_PALETTE = [
  "000000 FFFFFF FF0000 00FF00 0000FF FFFF00 FF00FF 00FFFF",
  "000000 FFFFFF FF0000 00FF00 0000FF FFFF00 FF00FF 00FFFF 800000 008000 000080 808000 800080 008080 C0C0C0 808080",
  "9999FF 993366 FFFFCC CCFFFF 660066 FF8080 0066CC CCCCFF 000080 FF00FF FFFF00 00FFFF 800080 800000 008080 0000FF",
  "00CCFF CCFFFF CCFFCC FFFF99 99CCFF FF99CC CC99FF FFCC99 3366FF 33CCCC 99CC00 FFCC00 FF9900 FF6600 666699 969696",
  "003366 339966 003300 333300 993300 993366 333399 333333",
].flatMap((line) => line.split(" "));

/** Excel's numbers for a theme's colours have light and dark the other way round. */
const THEME_ORDER = [1, 0, 3, 2];

export async function workbookColours(
  office: OfficePackage,
  workbook: string,
  styles: XmlElement | undefined,
): Promise<ColourIn> {
  const [scheme] = await office.elements(await office.related(workbook, "theme"), "clrScheme");
  const theme = (scheme?.children ?? []).map(({ children: [colour] }) =>
    attribute(colour, colour?.name === "sysClr" ? "lastClr" : "val"),
  );
  const own = styles && child(styles, "colors", "indexedColors")?.children;
  const palette = own?.map((colour) => attribute(colour, "rgb").slice(-6)) ?? OLD_PALETTE;
  return (element) => {
    const [rgb, number, old] = ["rgb", "theme", "indexed"].map((name) => attribute(element, name));
    const colour =
      rgb?.slice(-6) ||
      (number && theme[THEME_ORDER[Number(number)] ?? Number(number)]) ||
      (old && palette[Number(old)]);
    return colour ? tinted(colour.toUpperCase(), Number(attribute(element, "tint"))) : "";
  };
}

/** Towards white, or below 0 towards black. */
const tinted = (colour: string, tint: number): string =>
  tint
    ? partsOf(colour)
        .map((part) => Math.round(part + Math.abs(tint) * ((tint > 0 ? 255 : 0) - part)))
        .map((part) => part.toString(16).padStart(2, "0").toUpperCase())
        .join("")
    : colour;

const partsOf = (colour: string): number[] =>
  [0, 2, 4].map((start) => Number.parseInt(colour.slice(start, start + 2), 16));

/** White is what a cell has without one. */
export function fillColour(fill: XmlElement | undefined, colourIn: ColourIn): string {
  const pattern = fill && child(fill, "patternFill");
  // A rule's style leaves the pattern out.
  if (attribute(pattern, "patternType") === "none") return "";
  const colour = [
    fill && child(fill, "gradientFill", "stop", "color"),
    pattern && child(pattern, "fgColor"),
    pattern && child(pattern, "bgColor"),
  ]
    .map(colourIn)
    .find(Boolean);
  return colour === "FFFFFF" ? "" : (colour ?? "");
}

/** Where each begins, in degrees of the colour circle. */
const HUES: readonly (readonly [degrees: number, name: string])[] = [
  [345, "red"],
  [290, "pink"],
  [255, "purple"],
  [195, "blue"],
  [165, "turquoise"],
  [70, "green"],
  [50, "yellow"],
  [40, "gold"],
  [15, "orange"],
  [0, "red"],
];
const LEAST_SATURATION = 0.12;

/** "light green" for "C6EFCE", as people write it into a legend. */
export function colourName(colour: string): string {
  const [red = 0, green = 0, blue = 0] = partsOf(colour).map((part) => part / 255);
  const [most, least] = [Math.max(red, green, blue), Math.min(red, green, blue)];
  const [lightness, range] = [(most + least) / 2, most - least];
  const shade = lightness > 0.75 ? "light " : lightness < 0.3 ? "dark " : "";
  if (range <= LEAST_SATURATION * (1 - Math.abs(2 * lightness - 1)))
    return most < 0.1 ? "black" : `${shade}grey`;
  const turn =
    most === red
      ? (green - blue) / range
      : most === green
        ? (blue - red) / range + 2
        : (red - green) / range + 4;
  const hue = (turn * 60 + 360) % 360;
  return `${shade}${HUES.find(([degrees]) => hue >= degrees)?.[1]}`;
}
