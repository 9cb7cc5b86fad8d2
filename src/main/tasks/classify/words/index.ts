/*
 * Builds three sets of vocabularies, each from its English, Chinese and Arabic lists. This happens
 * once, when the module loads, and importers share the result: they pick a vocabulary by name and
 * ask whether it occurs in a text.
 */
import { vocabulariesOf } from "../../../words/index.ts";
import contentAr from "./content/ar.json" with { type: "json" };
import contentEn from "./content/en.json" with { type: "json" };
import contentZh from "./content/zh.json" with { type: "json" };
import programAr from "./program/ar.json" with { type: "json" };
import programEn from "./program/en.json" with { type: "json" };
import programZh from "./program/zh.json" with { type: "json" };
import requestAr from "./request/ar.json" with { type: "json" };
import requestEn from "./request/en.json" with { type: "json" };
import requestZh from "./request/zh.json" with { type: "json" };

export const CONTENT_WORDS = vocabulariesOf(contentEn, contentZh, contentAr);
export const PROGRAM_WORDS = vocabulariesOf(programEn, programZh, programAr);
export const REQUEST_WORDS = vocabulariesOf(requestEn, requestZh, requestAr);
