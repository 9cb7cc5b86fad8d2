import { getLocale } from "../preferences/index.ts";
import TEXTS from "./dialog-texts.json" with { type: "json" };

/** What the file dialogs say, in the user's language. The shell shows these words as they are. */
export const dialogTexts = () => TEXTS[getLocale()];
