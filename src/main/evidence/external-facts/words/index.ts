import { Vocabulary } from "../../../words/index.ts";
import AR from "./ar.json" with { type: "json" };
import EN from "./en.json" with { type: "json" };
import ZH from "./zh.json" with { type: "json" };

/* Apart from `highStakes`, `changing` and `ranked`, these describe the shape of a request and not its subject. */

/** "别" forbids only where it is a word of its own: "分别搜索" means to search separately. */
const CHINESE_DO_NOT = /(?<![^\s，。；！？、,.;!?:：你您也就先再都可但请万])别/;
/** Short Arabic words stand inside many others: "عليكم" ends in "how many". */
const arabicWord = (words: string) => new RegExp(`(?<![ء-ي])[وف]?(?:${words})(?![ء-ي])`);
/** "Medical", but not the middle of "application" or the start of "nature". */
const ARABIC_MEDICAL = /طبي(?![قع])/;

const inAllLanguages = (list: keyof typeof EN & keyof typeof ZH & keyof typeof AR) => [
  ...EN[list],
  ...ZH[list],
  ...AR[list],
];

export const WORDS = {
  ranking: new Vocabulary(inAllLanguages("ranking"), [
    /第\s*[\d一二三四五六七八九十百]+\s*名/,
    /(?<![目之以提年天当])前\s*\d+(?![\d位])/,
    /\btop\s*\d+\b/,
    /أفضل\s*\d/,
  ]),
  superlative: new Vocabulary(inAllLanguages("superlative")),
  /** "互联网" is the internet as a subject, not a wish to go there. */
  explicitWeb: new Vocabulary(inAllLanguages("explicitWeb"), [/(?<!互)联网/]),
  researchProhibited: new Vocabulary(EN.researchProhibited, ZH.researchProhibited, [
    [[...ZH.forbidding, CHINESE_DO_NOT], ZH.research],
    [arabicWord("بدون|دون|لا"), AR.research],
    /\bno\s+sources?\b(?![\s-]+(?:code|maps?|files?|control)\b)/,
  ]),
  researchAllowed: new Vocabulary(EN.researchAllowed, AR.researchAllowed, [
    [ZH.allowing, ZH.research],
    [ZH.allowing, ZH.allowedTo, ZH.research],
  ]),
  lookUp: new Vocabulary(inAllLanguages("lookUp")),
  link: new Vocabulary([/https?:\/\/(?!localhost\b|127\.)[^\s<>"]/]),
  freshness: new Vocabulary(inAllLanguages("freshness")),
  /** Time words that ask for news whatever their subject is. "Today" and "current" do not. */
  newest: new Vocabulary(inAllLanguages("newest")),
  /** What may be different tomorrow. */
  changing: new Vocabulary(inAllLanguages("changing")),
  /** What others publish rankings of. */
  ranked: new Vocabulary(inAllLanguages("ranked"), inAllLanguages("externalScope")),
  /** Superlatives that an atlas answers. */
  geography: new Vocabulary(inAllLanguages("geography")),
  /** Asks what a word means or how a thing works, or brings the rate that is to be worked with. */
  needsNoSource: new Vocabulary(inAllLanguages("definition"), [/how much is \d[\d.]* ?%/]),
  dosage: new Vocabulary(inAllLanguages("dosage")),
  /** "Insurance company", or 保险丝, a fuse: grave words in the names of everyday things. */
  carriers: new Vocabulary(inAllLanguages("carriers")),
  drafting: new Vocabulary(inAllLanguages("drafting")),
  /** The link is to stand in a text, and need not be read for that. */
  carriedLink: new Vocabulary(inAllLanguages("carriedLink")),
  /** Time words that say how the user is, or what comes next, and ask for nothing new. */
  idleTimeWords: new Vocabulary([
    /(?:^|[.!?,\n] ?)I\b[^.,?!\n]{0,40}\b(?:today|right now|recently|currently)\b(?!['’])/,
    /\bwhat (?:shall|should|can) (?:I|we) (?:cook|eat|wear|bring|pack|say|do)\b[^?\n]{0,40}/,
    /(?<![诉帮给替为])我(?:今天|现在|最近|目前|刚刚)|现在(?:请|帮|把|再|我们来)/,
    [["أنا", "أدرس", "أراجع"], 16, ["اليوم", "الآن"]],
  ]),
  request: new Vocabulary(inAllLanguages("request"), [arabicWord("كم|أي|هل")]),
  creative: new Vocabulary(inAllLanguages("creative")),
  /** The text to be reworded may say anything: it is not what the user asks. */
  rewording: new Vocabulary(inAllLanguages("rewording")),
  aboutAssistant: new Vocabulary(inAllLanguages("aboutAssistant")),
  operational: new Vocabulary(inAllLanguages("operational")),
  internalData: new Vocabulary(inAllLanguages("internalData")),
  externalScope: new Vocabulary(inAllLanguages("externalScope")),
  highStakes: new Vocabulary(inAllLanguages("highStakes"), [ARABIC_MEDICAL]),
};
