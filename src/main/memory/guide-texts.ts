import { getLocale } from "../preferences/index.ts";
import texts from "./guide-texts.json";

/** Chinese for a Chinese interface, English for every other. */
export const guideTexts = () => (getLocale().startsWith("zh") ? texts.zh : texts.en);
