const HIDDEN = "[redacted]";

const SECRET_NAME =
  "(?:[\\w-]{0,40}(?:api[_-]?key|access[_-]?key|private[_-]?key|secret|password|passwd|token)|authorization|cookie|set-cookie)";

/** Each rule keeps what tells a reader which secret stood there, and hides the secret itself. */
const RULES: [RegExp, string][] = [
  [/-----BEGIN ([A-Z ]{0,30}PRIVATE KEY)-----[^-]*-----END \1-----/g, HIDDEN],
  // Whole header values first: a cookie or a scheme with parameters has blanks in it.
  [/\b((?:proxy-)?authorization|cookie|set-cookie)(\s*:\s*)(?!["'{[])[^\r\n"']+/gi, `$1$2${HIDDEN}`],
  [/\b(bearer|basic)\s+[\w.~+/=-]{6,}/gi, `$1 ${HIDDEN}`],
  [
    new RegExp(`(["'])(${SECRET_NAME})\\1(\\s*:\\s*)(["'])(?:\\\\.|(?!\\4)[^\\\\])*\\4`, "gi"),
    `$1$2$1$3$4${HIDDEN}$4`,
  ],
  [
    new RegExp(`\\b(${SECRET_NAME})(\\s*[=:]\\s*)(["']?)(?!\\[redacted\\])[^\\s"'&#,;}\\]]+`, "gi"),
    `$1$2$3${HIDDEN}`,
  ],
  [/([?&](?:key|sig|signature|auth|code|credential|x-amz-[\w-]{1,30})=)[^&#\s"']+/gi, `$1${HIDDEN}`],
  [/(\b[a-z][a-z0-9+.-]{0,20}:\/\/[^\s/:@"']{0,200}:)[^\s/@"']{1,500}@/gi, `$1${HIDDEN}@`],
  [/\b(?:sk|pk|rk)[-_][\w-]{12,}/g, HIDDEN],
  [/\b(?:gh[opsur]_|github_pat_|glpat-|xox[abeprs]-|npm_|hf_)[\w-]{10,}/g, HIDDEN],
  [/\b(?:AKIA|ASIA)[0-9A-Z]{16}\b|\bAIza[\w-]{30,}/g, HIDDEN],
  [/\btovixgw\.[\w-]+\.[\w-]*/g, HIDDEN],
  [/\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]*/g, HIDDEN],
];

/** Takes keys, tokens, passwords and signed address parts out of a text that is logged, stored or shown. */
export function redactSecrets(text: string): string {
  return RULES.reduce((current, [pattern, replacement]) => current.replace(pattern, replacement), text);
}
