import highlighter from "highlight.js/lib/common";
import type { CodeColours, CodeToColour } from "./code-colours.ts";

/** Longer code stays plain where its language has to be guessed. */
const GUESS_LIMIT = 3_000;

/** Colours code apart from the page: to guess a language, all of them are tried, which takes its time. */
addEventListener("message", ({ data }: MessageEvent<CodeToColour>) => postMessage(colour(data)));

function colour({ text, language }: CodeToColour): CodeColours | null {
  try {
    if (language && highlighter.getLanguage(language)) {
      const { value } = highlighter.highlight(text, { language, ignoreIllegals: true });
      return { markup: value, isGuess: false };
    }
    return text.length > GUESS_LIMIT
      ? null
      : { markup: highlighter.highlightAuto(text).value, isGuess: true };
  } catch {
    return null;
  }
}
