import { directionOf } from "../../../shared/text-direction/index.ts";
import { isRtl, onLocaleChange } from "../../base/index.ts";

/**
 * Lets the text run from the right where all of it is written so. The browser goes by the first letter of each
 * paragraph, and an Arabic one may begin with "Excel". Answers what to call after each change of the text.
 */
export function createTextDirection(input: HTMLTextAreaElement): () => void {
  const update = () => {
    const paragraphs = input.value.split("\n").filter((text) => /\p{L}/u.test(text));
    const isFromRight = paragraphs.length > 0 && paragraphs.every((text) => directionOf(text) === "rtl");
    // The page itself runs from the right then, and its direction holds for the whole field.
    input.style.unicodeBidi = isRtl() && isFromRight ? "isolate" : "";
  };
  input.addEventListener("input", update);
  onLocaleChange(update);
  return update;
}
