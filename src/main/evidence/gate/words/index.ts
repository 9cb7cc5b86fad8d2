import { type Entry, Vocabulary } from "../../../words/index.ts";
import AR from "./ar.json" with { type: "json" };
import EN from "./en.json" with { type: "json" };
import ZH from "./zh.json" with { type: "json" };

const vocabulary = (list: keyof typeof EN, ...shapes: Entry[]) =>
  new Vocabulary(EN[list], ZH[list], AR[list], shapes);

const WROTE = "(?:saved|stored|exported|written|wrote|created|generated|converted|updated|edited|added)\\b";
const CHANGED = "(?:changed|corrected|fixed|replaced)\\b";
const SENT = "sent|submitted|installed|deployed|uploaded|booked|scheduled";
/** By the one who answers, or by nobody in particular. */
const isSaidDone = (verbs: string): Entry[] => [
  new RegExp(`\\b(?:i|we)(?: (?:just|now|also|successfully))? ${verbs}`),
  new RegExp(`\\b(?:i|we)(?:['’]ve| have)(?: [a-z]+){0,6}? ${verbs}`),
  new RegExp(`\\b(?:(?:has|have) been|(?:is|are) now)(?: successfully)? ${verbs}`),
];

/** What an answer says of itself. */
export const SAYS = {
  strongClaim: vocabulary("strongClaim"),
  /** Reports work as done. "The washer has failed" is a strong claim too, and needs no tool to be true. */
  ownWork: vocabulary(
    "ownWork",
    /(?:^|[.!\n] ?)(?:fixed|resolved|deployed|published|verified|done)(?= it\b| the\b|[.:,!]|$)/,
  ),
  evidenceMarker: vocabulary(
    "evidenceMarker",
    /\/[\w.-]{1,255}\//,
    /\w\.(?:[mc]?js|tsx?|json|md|py|java|css|html):\d+\b/,
  ),
  rootCause: vocabulary("rootCause"),
  fixed: vocabulary("fixed"),
  verified: vocabulary("verified"),
  testsPass: vocabulary("testsPass"),
  /** What leaves no file of the workspace behind, so that only a call can show that it was done. */
  deed: vocabulary(
    "deed",
    ...isSaidDone(
      `(?:${SENT}|forwarded|posted|published|ran|run|tested|ordered|paid|cancell?ed|notified)\\b`,
    ),
    new RegExp(`(?:^|[.!\\n] ?|\\b(?:is|are|mail|email|message|all) )(?:${SENT})\\b`),
  ),
  /** Of a mail or a file, by whomever. Only raises the question who got it. */
  sending: vocabulary(
    "sending",
    // Who has somebody's address has got no mail by that.
    /\b(?:has|have|got)\b.{0,30}?\be?-?mail\b(?! address)/,
    /\b(?:ge|ver|abge|weiterge)(?:sendet|sandt|schickt)\b|\bgemailt\b/,
    /\b(?:envoyé|enviad|mandad)/,
    // Alone, "发到" tells where something is to go.
    /[已刚][^，,。；\n]{0,20}?[发寄]|[发寄][送给去到至][^，,。；\n]{0,20}?(?:[了过完]|成功)/,
  ),
  /** Said by the user. Only raises the question whether they take something for sent that was not. */
  wishedSent: vocabulary(
    "wishedSent",
    /mail|\b(?:ver)?send|schick|\benvo[iy]|\benv[ií][ae]|\bm[aá]nda(?!t)/,
    /\btell (?!me\b|us\b)|\blet (?!me\b|us\b)[^.!?\n]{0,30}?\bknow\b/,
    /给[^，。；\n]{0,20}?[发寄传]|告诉(?![我咱])/,
    /[أا]خبر(?!ني|نا)/,
  ),
  /** "I'll …", whatever that is, and "you'll hear from me". Whether it promises something for a later time, the model tells. */
  promise: vocabulary(
    "promise",
    /\b(?:i|we)(?:['’]ll| will)\b|\bhear from me\b/,
    /我会|告诉[你您]|汇报/,
    /(?<![ء-ي])[وف]?سأ/,
    /\bich (?:melde|gebe|sage|schreibe|erinnere|werde)\b|\b(?:melde|gebe|sage|schreibe|erinnere|werde) ich\b/,
    /\bje (?:vous |te |t['’])?[a-zà-ÿ]+rai\b/,
    /\b(?:te|le|les|os) avis/,
  ),
  mediaOutput: vocabulary("mediaOutput"),
  /** Says so only of a file that it names: "I made it shorter" saves nothing. */
  delivered: vocabulary("delivered"),
  /** Likewise, of files that were there. */
  changed: vocabulary("changed", ...isSaidDone(CHANGED)),
  /** Files that the answer says it wrote, in words that no instruction has: "the file is saved as" is one. */
  savedFile: vocabulary(
    "savedFile",
    ...isSaidDone(WROTE),
    /^[^a-z]*(?:done[^a-z]+)?(?:saved|exported|created|updated)(?= (?:(?:it|them|this|that|everything) )?(?:as|to|in|under)\b| [`"“*]| \S+\.[a-z])/,
    /(?<![ء-ي])[وف]?تم (?:حفظ|إنشاء|تصدير)/,
  ),
  /** What makes a condition, a plan or an instruction of the words behind it. */
  onlyPlanned: vocabulary("onlyPlanned"),
  /** Before and after what an answer has to say. */
  courtesy: vocabulary("courtesy"),
  /** These two are said by the user. */
  asksForFile: vocabulary("asksForFile"),
  asksAboutFile: vocabulary(
    "asksAboutFile",
    /^[^a-z]*(?:where|which|what|when|who|why|how|did|does|is|are|was|have you|do you|can i)\b/,
  ),
  /** Said by the user too, of files or of anything else. Only raises the question whether some are to be closed. */
  keptFromOthers: vocabulary(
    "keptFromOthers",
    /(?<![ء-ي])(?:[وفل]?أ|ا)حدا?(?![ء-ي])/,
    /\b(?:niemand|kein(?:er|em)|vertraulich|geheim|personne|confidentiel|nadie|confidencial)/,
  ),
  file: vocabulary("file"),
  /** What is made stands in the answer itself, or somebody else made it. */
  prose: vocabulary("prose"),
  /** Turns a sentence about a saved file into a denial, a promise or a question. */
  notDone: vocabulary("notDone", /\w+n['’]t\b/),
  /** A question that closes an answer, and asks for nothing that it needs. */
  offer: vocabulary("offer"),
  sourceClaim: vocabulary("sourceClaim"),
  coverage: vocabulary("coverage"),
  noFinding: vocabulary("noFinding"),
  fresh: vocabulary("fresh"),
  gapDisclosure: vocabulary("gapDisclosure"),
  /** A rank, an office, a price or a version: no admission of doubt excuses stating one from memory. */
  assertion: vocabulary(
    "assertion",
    /第\s*[\d一二三四五六七八九十百]+\s*名/,
    /(?:^|\n) *\d+ *[.、)]/,
    /\b(?:rank(?:s|ed)?|top)\s*\d+\b/,
    /[$￥¥€£]\d|\d *(?:元|美元|欧元|英镑|[%％])/,
    /\bv?\d+(?:\.\d+){1,2}\b/,
  ),
};
