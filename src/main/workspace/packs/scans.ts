import { readFile } from "node:fs/promises";
import path from "node:path";
import type { SecretWarning, SkillRiskWarning } from "../../../shared/channels/index.ts";
import type { IncludedFile } from "./export-plan.ts";
import RULES from "./export-rules.json" with { type: "json" };
import { CONVENTIONS_ENTRY } from "./format.ts";
import { type ListedSkill, skillEntryOf } from "./skills.ts";

/* What the user should know before files are handed on. The scans only warn. */

const MAX_SCANNED_BYTES = 512 * 1024;
const MAX_SKILL_WARNINGS = 50;
const MAX_TERMS_OF_A_FILE = 6;

const SECRET_PATTERNS = Object.entries({
  "API key (sk-)": /sk-[\w-]{16}/,
  "AWS access key": /\bAKIA[A-Z\d]{16}\b/,
  "GitHub token": /\bgh[pousr]_[A-Za-z\d]{20,}\b/,
  "Google API key": /\bAIza[\w-]{20}/,
  "private key": /-----BEGIN [A-Z ]*PRIVATE KEY-----/,
  "bearer token": /\bBearer\s+[\w.-]{20}/,
  // A value without quotes ends its line, or stands before the comment that dates a learned convention.
  "key/secret value":
    /(?<![a-z\d])(?:api[_-]?key|secret|token|password|passwd|access[_-]?key)["']?\s*(?:[:=]\s*["'][^"']{12,}["']|= ?[\w+/=-]{12,}(?:\r?$| +<!--))/im,
});
const HOST_LABEL = String.raw`[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?`;
const WEB_HOST = new RegExp(String.raw`(?<=\bhttps?://)${HOST_LABEL}(?:\.${HOST_LABEL})+`, "gi");
const CREDENTIAL_TERM =
  /\b(?:cookies?|(?:(?:refresh|access)[_-]?)?token|authorization|bearer|password|passwd|account|username|login|email|tenant|customer|client|secret|session|credential)\b/gi;

/** The learned conventions come first, under their name in the pack: the dialog names the first few only. */
export async function scanForSecrets(
  files: readonly IncludedFile[],
  conventions: string,
): Promise<SecretWarning[]> {
  const warnings: SecretWarning[] = [];
  const scan = (relPath: string, text: string) => {
    const kinds = secretsIn(text);
    if (kinds.length > 0) warnings.push({ relPath, kinds });
  };
  scan(CONVENTIONS_ENTRY, conventions);
  for await (const { relPath, text } of scannedTexts(files)) scan(relPath, text);
  return warnings;
}

/** A skill that the agent has learned may name the customer, the systems and the accounts that it was learned on. */
export async function scanWorkspaceSkillRisks(skill: ListedSkill): Promise<SkillRiskWarning[]> {
  const { id, name } = skillEntryOf(skill);
  const warnings: SkillRiskWarning[] =
    name === id
      ? []
      : [{ kind: "workspace-identity", label: "workspace/customer-specific skill name", value: name }];
  for await (const { relPath, text } of scannedTexts(skill.files)) {
    for (const label of secretsIn(text)) warnings.push({ kind: "secret", relPath, label });
    for (const value of distinctMatches(text, WEB_HOST))
      warnings.push({ kind: "domain", relPath, label: "domain/base URL", value });
    for (const value of distinctMatches(text, CREDENTIAL_TERM).slice(0, MAX_TERMS_OF_A_FILE))
      warnings.push({ kind: "credential-term", relPath, label: "credential/account field", value });
    if (warnings.length >= MAX_SKILL_WARNINGS) break;
  }
  return warnings.slice(0, MAX_SKILL_WARNINGS);
}

const secretsIn = (text: string) =>
  SECRET_PATTERNS.flatMap(([label, pattern]) => (pattern.test(text) ? label : []));

const distinctMatches = (text: string, pattern: RegExp) => [
  ...new Set(text.match(pattern)?.map((found) => found.toLowerCase())),
];

async function* scannedTexts(files: readonly IncludedFile[]) {
  for (const { relPath, fullPath, size } of files) {
    const name = path.posix.basename(relPath).toLowerCase();
    const isText = name.startsWith(".env") || RULES.scannedExtensions.includes(path.posix.extname(name));
    if (isText && size <= MAX_SCANNED_BYTES)
      yield { relPath, text: await readFile(fullPath, "utf8").catch(() => "") };
  }
}
