import { directionOf } from "../../../shared/text-direction/index.ts";
import { directionAround, isRtl, onLocaleChange } from "../../base/index.ts";

/**
 * Lets the text run as the page does where all of it is written so. The browser goes by the first letter of each
 * paragraph, and an Arabic one may begin with "Excel", a German one with an Arabic name. Answers what to call after each
 * change of the text.
 */
export function createTextDirection(input: HTMLTextAreaElement): () => void {
  const update = () => {
    const paragraphs = input.value.split("\n").filter((text) => /\p{L}/u.test(text));
    const side = isRtl() ? "rtl" : "ltr";
    const isOnSide = (text: string) => directionOf(text, directionAround()) === side;
    // The page's direction holds for the whole field then.
    input.style.unicodeBidi = paragraphs.length > 0 && paragraphs.every(isOnSide) ? "isolate" : "";
  };
  input.addEventListener("input", update);
  onLocaleChange(update);
  return update;
}
