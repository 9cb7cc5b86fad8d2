/*
 * Turns an equation of Word's, held as XML elements, into TeX. `markedEquation` puts the result
 * between dollars, and `equationText` walks the tree: it chooses by the element's name, calls
 * itself for the children and sets what they give into a command. The texts go through `inTex` at
 * the `t` elements, and an element without a case of its own passes on what its children give.
 */
import { inTex } from "../equation-fields/index.ts";
import { attribute, child, isOn, type XmlElement } from "../xml-text/index.ts";

const ACCENTS: Readonly<Record<string, string>> = {
  "\u0302": "hat",
  "\u0303": "tilde",
  "\u0304": "bar",
  "\u0305": "overline",
  "\u0307": "dot",
  "\u0308": "ddot",
  "\u20d7": "vec",
};

/**
 * The first row whose settings are all on wins, so the pair must stand before its single settings:
 * with both diagonals on, the row of one alone would match too and give `cancel` in place of
 * `xcancel`.
 */
const STRIKES: readonly (readonly [settings: readonly string[], command: string])[] = [
  [["strikeBLTR", "strikeTLBR"], "xcancel"],
  [["strikeBLTR"], "cancel"],
  [["strikeTLBR"], "bcancel"],
  [["strikeH"], "sout"],
  [["strikeV"], "cancel"],
];

/** As the extracted text shows an equation of Word's. */
export const markedEquation = (element: XmlElement): string => `$${equationText(element).trim()}$`;

/** In TeX: read one after the other, the parts of a fraction or a power would be another number. */
export function equationText(element: XmlElement): string {
  // The braces come with the part, so the cases below add none. A missing child gives an empty
  // string, but one without text gives `{}`.
  const part = (name: string) => {
    const found = child(element, name);
    return found ? `{${equationText(found)}}` : "";
  };
  const set = (name: string, usual: string) => {
    const setting = child(element, `${element.name}Pr`, name);
    return setting ? attribute(setting, "val") : usual;
  };
  const all = (name: string) => element.children.filter((one) => one.name === name).map(equationText);
  // A length above 2 leaves out both a missing limit and an empty `{}`. With "2" as the upper one
  // alone, the result is `^{2}`.
  const limits = () =>
    [part("sub"), part("sup")].map((text, position) => (text.length > 2 ? "_^".charAt(position) + text : ""));
  switch (element.name) {
    case "t":
      return inTex(element.text.replaceAll("\u200b", ""));
    case "r": {
      const text = element.children.map(equationText).join("");
      if (child(element, "rPr", "nor")) return text.trim() ? `\\text{${text}}` : "\\ ";
      // Upright, as "sin" or the unit of a figure: other letters are factors.
      const isUpright = attribute(child(element, "rPr", "sty"), "val") === "p" && /[a-z]/i.test(text);
      return isUpright ? `\\mathrm{${text}}` : text;
    }
    // `\atop` divides the whole group it stands in, hence the outer braces around that form.
    case "f":
      // As the number of choices has, which is no fraction.
      if (set("type", "bar") === "noBar") return `{${part("num")}\\atop${part("den")}}`;
      return `\\frac${part("num")}${part("den")}`;
    case "sSup":
    case "sSub":
    case "sSubSup":
      return part("e") + limits().join("");
    case "sPre":
      // The empty group carries the scripts, which would otherwise join whatever stands before
      // them: `{}_{6}^{14}{C}`.
      return `{}${limits().join("")}${part("e")}`;
    case "borderBox": {
      // What is struck out does not hold any more.
      const settings = child(element, "borderBoxPr");
      const has = (name: string) => isOn(settings && child(settings, name));
      const [, strike] = STRIKES.find(([names]) => names.every(has)) ?? [];
      const isFramed = !["hideTop", "hideBot", "hideLeft", "hideRight"].every(has);
      const text = strike ? `\\${strike}${part("e")}` : part("e");
      return isFramed ? `\\boxed{${text}}` : text;
    }
    case "phant": {
      const shown = child(element, "phantPr", "show");
      return shown && !isOn(shown) ? `\\phantom${part("e")}` : part("e");
    }
    case "acc": {
      const mark = set("chr", "\u0302");
      return `\\${ACCENTS[mark] ?? `overset{${mark}}`}${part("e")}`;
    }
    case "bar":
      return `\\${set("pos", "bot") === "top" ? "overline" : "underline"}${part("e")}`;
    case "groupChr": {
      const [mark, side] = [set("chr", "⏟"), set("pos", "bot") === "top" ? "over" : "under"];
      return `\\${side}${/[⏞⏟]/.test(mark) ? "brace" : `set{${mark}}`}${part("e")}`;
    }
    case "limLow":
      return `\\underset${part("lim")}${part("e")}`;
    case "limUpp":
      return `\\overset${part("lim")}${part("e")}`;
    case "rad": {
      // Without its braces an empty degree is an empty string, so `\sqrt` gets no brackets; `{3}`
      // becomes `[3]`.
      const degree = part("deg").slice(1, -1);
      return `\\sqrt${degree && `[${degree}]`}${part("e")}`;
    }
    case "d": {
      // A bare brace would only group in TeX, so it gets a backslash. An empty mark stays empty,
      // which the lines below take for an open side.
      const [left, right] = [set("begChr", "("), set("endChr", ")")].map((mark) =>
        mark.replace(/[{}]/, "\\$&"),
      );
      const inside = all("e").join(set("sepChr", "|"));
      if (!left && !right) return inside;
      // Such as the brace before a system of equations, which nothing closes.
      return left && right ? left + inside + right : `\\left${left || "."}${inside}\\right${right || "."}`;
    }
    case "nary":
      return `${set("chr", "∫")}${limits().join("")} ${part("e")}`;
    case "m":
      return `\\begin{matrix}${all("mr").join(" \\\\ ")}\\end{matrix}`;
    case "eqArr":
      // "&" marks in its texts what stands below each other.
      return `\\begin{aligned}${all("e").join(" \\\\ ")}\\end{aligned}`;
    case "mr":
      return all("e").join(" & ");
    default:
      return element.children.map(equationText).join("");
  }
}
