/*
 * Which passwords and keys a tool's result would show to the model: what stands in a place for one, and is no word. A text
 * that holds one is where somebody keeps them, so there a word in such a place is one too.
 */

/** Puts something else, or the same again, in the place of a secret. */
export type Change = (value: string, name: string) => string;
type Replace = (value: string, name: string, isPassword: boolean) => string;

const PASSWORD =
  "passw(?:or)?[dt]|passwörter|kennw[oö]rt(?:er)?|passphrase|mot de passe|_pass|pwd|contraseña|" +
  "(?:netzwerk|wlan-|wpa-)schlüssel|密码|口令|كلم(?:ة|ات) (?:ال)?(?:مرور|سر)|الرقم السري";
const KEY =
  "(?:api|access|private|secret|encryption|signing|auth|master|account)[_. -]?key|client-key-data|secret|token|bearer|" +
  "credential|schlüssel|clé de sécurité|clave|密钥";
const PASSWORD_NAME = new RegExp(`(?:${PASSWORD})s?$`, "iu");
const SECRET_NAME = new RegExp(`${PASSWORD}|${KEY}`, "iu");
/** As programs find them in their environment. */
const SETTING = /^[A-Z\d_]+_(?:PASSWORD|PASS|PWD|KEY|SECRET|TOKEN)$/;
/** What stands in it needs no name that says so. */
const PASSWORD_LIST = new RegExp(
  `(?:${PASSWORD})s?[ _\\d-]*\\.(?:txt|md|docx?|odt|rtf|pdf|xlsx?|ods)(?!\\w)`,
  "iu",
);

/** Not what an address carries: the links in letters and on pages are full of it. */
const ENTRY = new RegExp(
  String.raw`(?<![\p{L}\p{N}_.?&-])([\p{L}\p{N}_.-]{0,60}(?:${PASSWORD}|${KEY}|_key)s?)` +
    String.raw`(\\?["'\x60]?[\p{L}\p{M} ]{0,40}(?:[:=：是]\s{0,5}|,\s{0,3}(?=["'])|\s))` +
    String.raw`(?:(\\?["'\x60])((?:(?!\3).){1,500})\3|([^\s"'\x60\\,;<>|\u3000-\u303f\uff00-\uffef]{1,500})(?=(\s*$)|))`,
  "giu",
);
const ISSUED_KEY =
  /\b((?:sk|rk)[-_]|gh[opsur]_|github_pat_|glpat-|xox[abeprs]-|npm_|hf_|AIza)([\w.~+/=-]{12,})/g;
const PASSWORD_IN_ADDRESS = /(\b[a-z][a-z0-9+.-]{1,20}:\/\/[^\s/:@"'<>]{0,100}:)([^\s/@"'<>]{3,200})(?=@)/gi;
const PRIVATE_KEY =
  /(-----BEGIN ([A-Z ]{0,30}PRIVATE KEY(?: BLOCK)?)-----)((?:(?!-----END)[\w+/=\s:\\,-]){100,})/g;

/** The value itself says that it opens nothing, or is code, an address or a date. Inside a word it says nothing: "Protest7". */
const OPENS_NOTHING = new RegExp(
  String.raw`(?<![\p{L}\d])(?:example|test|dummy|fake|sample|change.?me|your|placeholder|xxx|1234|abcdef|a1b2c3)|^\d{1,3}$|^\d+[.:]\d|^0x|\*\*\*|^(?:null|nil|none|true|false)$|` +
    String.raw`^[^\p{L}\p{N}]+$|^[$<{[(%#:&+]|^!\p{L}+$|[\p{L}\d_][([]|^[\p{L}_]+\.[\p{L}_]|^[~.]*/|://|@\w+\.\w|^\d{4}-\d\d-|\p{sc=Han}`,
  "iu",
);
/** In tests and examples stand passwords that somebody has made up for them. */
const MADE_UP_IN = /(?:[Tt]est|[Ss]pec|[Ee]xample|[Ss]ample|[Ff]ixture)s?(?:[A-Z_.-][\w.-]*)?\.\w/;

/** In what machines make, digits, signs and letters change places more often than in names and words. */
function isMachineMade(value: string): boolean {
  const changes = value.match(/\d(?=[^\d\s._/-])|[a-z](?=[^a-z\s._/-])|[A-Z](?=[^A-Za-z\s._/-])/g) ?? [];
  return /^(?=.*\d)\S{16,}$/.test(value) && changes.length / value.length > 0.18;
}

const isNoWord = (value: string) => /^(?=.*[\d!#%&*+?§~^])\S{5,}$/u.test(value);
/** Looks like a password wherever it stands. */
const isMixed = (value: string) => /^(?=.*\p{L})(?=.*\d)(?=.*[!#%&*?§$@])[^\s()[\]{}]{6,}$/u.test(value);

/**
 * `source` is the call that has read the text, in which the files are named. What `isKnown` has been found before, where
 * more was read.
 */
export function changeSecrets(
  text: string,
  source: string,
  change: Change,
  isKnown: (value: string) => boolean = () => false,
): string {
  const withoutKeys = text.replace(PRIVATE_KEY, (_all, begin, name, key) => begin + change(key, name));
  let keepsSecrets = false;
  replaceIn(withoutKeys, source, (value, name, isPassword) => {
    const isNoPlainWord = isNoWord(value) || SETTING.test(name) || isKnown(value);
    keepsSecrets ||= (isMachineMade(value) || (isPassword && isNoPlainWord)) && !OPENS_NOTHING.test(value);
    return value;
  });
  if (!keepsSecrets) return withoutKeys;
  return replaceIn(withoutKeys, source, (value, name, isPassword) =>
    (isPassword || isMachineMade(value)) && !OPENS_NOTHING.test(value) ? change(value, name) : value,
  );
}

function replaceIn(text: string, source: string, replace: Replace): string {
  const isList = PASSWORD_LIST.test(source);
  let table: ReturnType<typeof tableOf> = null;
  // A document comes as JSON, with the ends of its lines written out.
  const lines = text.split(/(\\n|\n)/).map((line) => {
    if (!/[\p{L}\p{N}]/u.test(line) || line === "\\n") return line;
    // A search puts the file's name before each line.
    const isMadeUp = MADE_UP_IN.test(source) || MADE_UP_IN.test(line.split(":", 1)[0] ?? "");
    const replaceNamed = (name: string, value: string) =>
      replaceInLine(`${name}=${value}`, isMadeUp, replace).slice(name.length + 1);
    const head = tableOf(line);
    const cells = table && !head && line.length < 2000 ? line.split(table.separator) : [];
    if (table && cells.length === table.names.length)
      return cells.map((cell, index) => replaceNamed(table?.names[index] ?? "", cell)).join("");
    table = head;
    if (!isList || table) return replaceInLine(line, isMadeUp, replace);
    // What stands first is whatever the others open.
    return line.replace(/(?<=[\p{L}\p{N}][^\p{L}\p{N}]+)[^\s"\\]+/gu, (value) =>
      replaceNamed("password", value),
    );
  });
  return lines.join("");
}

const replaceInLine = (line: string, isMadeUp: boolean, replace: Replace): string =>
  line
    .replace(ENTRY, (all, name: string, between: string, quote = "", quoted, plain, end) => {
      const value: string = quoted ?? plain;
      const isAlone = /^[\\"'\x60\s]*[:=：]\s*$/.test(between) && (quoted ?? end) !== undefined;
      const isPassword = PASSWORD_NAME.test(name) && !isMadeUp && (isAlone || isMixed(value));
      if (!SECRET_NAME.test(name) && !SETTING.test(name)) return all;
      return name + between + quote + replace(value, name, isPassword) + quote;
    })
    .replace(ISSUED_KEY, (value, issuer) => replace(value, `${issuer}…`, false))
    .replace(
      PASSWORD_IN_ADDRESS,
      (_all, start: string, value) => start + replace(value, start.slice(0, -1), !isMadeUp),
    );

/** A cell in quotation marks may hold the separator. */
const NOT_QUOTED = `(?=(?:[^"]*"[^"]*")*[^"]*$)`;
const SEPARATORS = [`,${NOT_QUOTED}`, `;${NOT_QUOTED}`, "\\t", "\\|", " {2,}"].map(
  (each) => new RegExp(`(${each})`),
);

/** Browsers and mail programs export passwords as tables, and programs print them so. */
function tableOf(line: string) {
  if (!SECRET_NAME.test(line) || line.length > 1000) return null;
  for (const separator of SEPARATORS) {
    const names = line
      .split(separator)
      .map((cell) => cell.replace(/^\d+: |^[\s"'*([{]+|[\s"'*)\]},]+$/g, ""));
    const areNames = names.every((name) => /^(?:\p{L}[\p{L}\p{M}\p{N} _/().-]{0,40}|[,;|]?)$/u.test(name));
    if (areNames && names.length > 2 && names.some((name) => SECRET_NAME.test(name)))
      return { separator, names };
  }
  return null;
}
