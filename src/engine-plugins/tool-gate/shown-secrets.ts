/* Which passwords and keys a tool's result would show to the model. What the text holds decides. */

/** Puts something else, or the same again, in the place of a secret. */
type Change = (value: string, name: string) => string;

const PASSWORD = "passw(?:or)?[dt]|passwort|passphrase|passe|pwd|kennwort|contraseña|密码|口令|المرور|السر";
const NAMES =
  `${PASSWORD}|(?:api|access|private|secret|encryption|signing|auth|master|account|_)[_.-]?key|` +
  "secret|token|credentials?";
const PASSWORD_NAME = new RegExp(PASSWORD, "iu");
/** Not what an address carries: the links in letters and on pages are full of it. */
const ASSIGNMENT = new RegExp(
  String.raw`(?<![\p{L}\p{N}_.?&-])([\p{L}\p{N}_.-]{0,60}(?:${NAMES})(?:[_-][\p{L}\p{N}]{1,12})?)` +
    String.raw`(\\?["'\x60]?\s{0,3}[:=：]\s{0,5})(?:(\\?["'\x60])((?:(?!\3).){1,500})\3|([^\s"'\x60\\,;\p{sc=Han}\u3000-\u303f\uff00-\uffef]{1,500}))`,
  "giu",
);
const ISSUED_KEY =
  /\b((?:sk|rk)[-_]|gh[opsur]_|github_pat_|glpat-|xox[abeprs]-|npm_|hf_|AKIA|ASIA|AIza|Bearer\s)([\w.~+/=-]{12,})/g;
const PASSWORD_IN_ADDRESS = /(\b[a-z][a-z0-9+.-]{1,20}:\/\/[^\s/:@"'<>]{0,100}:)([^\s/@"'<>]{3,200})(?=@)/gi;
const PRIVATE_KEY =
  /(-----BEGIN ([A-Z ]{0,30}PRIVATE KEY(?: BLOCK)?)-----)((?:(?!-----END)[\w+/=\s:\\,-]){100,})/g;

/** The value itself says that it opens nothing. */
const OPENS_NOTHING =
  /example|test|dummy|fake|sample|change.?me|your|placeholder|xxx|12345|abcdef|a1b2c3|\*\*\*/i;

const DATA_ENDINGS =
  "env(?:\\.\\w+)?|txt|md|[ct]sv|json|ya?ml|ini|conf|cfg|toml|properties|xml|xlsx?|ods|docx?|odt|rtf|pdf|netrc|npmrc|pgpass";
const NAME_ENDS = `(?=["'\\s:;|)<>\\\\]|$)`;
/** In data a password stands as people make it up; in code such a thing belongs to a test. */
const DATA_FILE = new RegExp(`(?:\\.(?:${DATA_ENDINGS})|/credentials)${NAME_ENDS}`, "i");
const PASSWORD_FILE = new RegExp(
  `(?:passw(?:or|ör)[dt]|kennw[oö]rt|zugangsdaten|contraseñas|密码|口令|كلم(?:ة|ات)[ _-](?:ال)?(?:مرور|سر))` +
    `[^/\\\\"'\\s]*\\.(?:txt|md|[ct]sv|docx?|odt|rtf|pdf|xlsx?|ods)${NAME_ENDS}`,
  "i",
);
/** How searches name the file that their next lines are from. */
const FOUND_IN = /^([^\s:]+(?=:\d+[:-])|\S*[\\/]\S+(?=:$))/;

/** Keys are made by machines: digits and letters change places more often in them than in names and words. */
function isMachineMade(value: string): boolean {
  if (!/^(?=.*\d)[\w+/=.:~-]{16,}$/.test(value) || OPENS_NOTHING.test(value)) return false;
  const changes = value.match(/\d(?=[A-Za-z])|[a-z](?=[A-Z\d])|[A-Z](?=\d)/g) ?? [];
  return changes.length / value.length > 0.18;
}

/**
 * More than a word, and neither an address, a date nor code that fetches a password. Chinese is a hint for whoever types
 * one: fields for passwords take none.
 */
const isMadeByPerson = (value: string): boolean =>
  /^(?=.*\p{L})(?=.*[\d!#%&*+?§~^]|.*\p{Ll}\p{Lu})\S{6,}$/u.test(value) &&
  !/^\d{4}-\d\d|^[$<{[(]|[<{[(].*[>}\])]|^!\p{L}+$|^[~.]*\/|:\/\/|@\w+\.\w|\p{sc=Han}/u.test(value) &&
  !OPENS_NOTHING.test(value);

/**
 * Gives the text with each secret changed. `source` is the call that has read it, in which the files are named: a name
 * only tells in which form a password would stand there.
 */
export function changeSecrets(text: string, source: string, change: Change): string {
  const withoutKeys = text.replace(PRIVATE_KEY, (_all, begin, name, key) => begin + change(key, name));
  // A document comes as JSON, with the ends of its lines written out.
  const pieces = withoutKeys.split(/(\\n|\n)/);
  const lines = pieces.filter((_piece, index) => index % 2 === 0);
  const inTable = DATA_FILE.test(source) ? changeTable(lines, change) : null;
  const isList = !inTable && PASSWORD_FILE.test(source) && isPasswordList(lines);
  let file = source;
  return (inTable ?? lines)
    .map((line, index) => {
      file = FOUND_IN.exec(line)?.[1] ?? file;
      const changed = isList ? changeEntry(line, change) : changeLine(line, DATA_FILE.test(file), change);
      return changed + (pieces[index * 2 + 1] ?? "");
    })
    .join("");
}

function changeLine(line: string, isData: boolean, change: Change): string {
  const isPassword = (value: string) => isMachineMade(value) || (isData && isMadeByPerson(value));
  return line
    .replace(ASSIGNMENT, (all: string, name, between, quote = "", quoted, plain) => {
      const value = quoted ?? plain;
      const isSecret = PASSWORD_NAME.test(name) ? isPassword(value) : isMachineMade(value);
      return isSecret ? name + between + quote + change(value, name) + quote : all;
    })
    .replace(ISSUED_KEY, (all: string, issuer, rest) =>
      isMachineMade(rest) ? change(all, `${issuer}…`) : all,
    )
    .replace(PASSWORD_IN_ADDRESS, (all: string, start, value) =>
      isPassword(value) ? start + change(value, start.slice(0, -1)) : all,
    );
}

/** Rules for passwords are written in whole sentences, and the names of programs for them have capitals inside. */
function isPasswordList(lines: readonly string[]): boolean {
  const isPassword = (word: string) => /[\d!#%&*+?§~^]/.test(word) && isMadeByPerson(word);
  const written = lines.filter((line) => /^[^<(]*[\p{L}\p{N}]/u.test(line));
  const entries = written.filter((line) => line.length < 150 && line.split(/\s+|：/).some(isPassword));
  return entries.length > 0 && entries.length * 3 >= written.length;
}

/** In a list of passwords any word may be one, so only what stands first in a line is a name. */
const changeEntry = (line: string, change: Change): string =>
  line.replace(
    /^(?![<(])((?:\d+: )?\s*([^:：=,;|\t]*?)(?:[:：=,;|\t]| {2}| [-–] )\s*)(\S.*)$/,
    (_all, start, name, rest) => start + change(rest, name),
  );

const COLUMN = /^(?:\d+: )?[\s"'*]*[\p{L}\p{M}][\p{L}\p{M}\p{N} _/().-]{0,40}[\s"'*]*$/u;
const PASSWORD_COLUMN = new RegExp(`(?:${PASSWORD})[\\s"'*]*$`, "iu");

/** Null without a table that has a column of passwords, as browsers and mail programs export them. */
function changeTable(lines: readonly string[], change: Change): string[] | null {
  for (const separator of [",", ";", "\t", "|"]) {
    const rows = lines.map((line) => cellsOf(line, separator));
    const head = rows.findIndex(
      (cells) =>
        cells.filter((cell) => cell.trim()).length > 1 &&
        cells.every((cell) => !cell.trim() || COLUMN.test(cell)) &&
        cells.some((cell) => PASSWORD_COLUMN.test(cell)),
    );
    const titles = rows[head] ?? [];
    const column = titles.findIndex((cell) => PASSWORD_COLUMN.test(cell));
    const passwords = rows.map((cells, index) =>
      index > head && cells.length >= titles.length
        ? (cells[column] ?? "").replace(/^["\s]+|["\s]+$/g, "")
        : "",
    );
    if (column < 0 || !passwords.some((value) => isMadeByPerson(value) || isMachineMade(value))) continue;
    const name = (titles[column] ?? "").replace(/^[\d:\s"'*]+|["'\s*]+$/g, "");
    return rows.map((cells, index) => {
      const password = passwords[index];
      if (!password || !/[\p{L}\p{N}]/u.test(password)) return cells.join(separator);
      return cells
        .map((cell, place) =>
          place === column ? cell.replace(password, () => change(password, name)) : cell,
        )
        .join(separator);
    });
  }
  return null;
}

/** A cell in quotation marks may hold the separator. */
function cellsOf(line: string, separator: string): string[] {
  const cells: string[] = [];
  let isQuoted = false;
  for (const piece of line.split(separator)) {
    if (isQuoted) cells.push(`${cells.pop()}${separator}${piece}`);
    else cells.push(piece);
    if (piece.split('"').length % 2 === 0) isQuoted = !isQuoted;
  }
  return cells;
}
