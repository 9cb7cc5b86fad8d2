/*
 * Registers the English texts directly and the other two languages as loaders.
 */
import { registerTexts } from "../../base/index.ts";
import en from "./en.json";

registerTexts({ en, "zh-CN": () => import("./zh-CN.json"), ar: () => import("./ar.json") });
