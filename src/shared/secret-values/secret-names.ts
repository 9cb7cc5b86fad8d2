import { forSearch } from "../values/index.ts";

/*
 * How people name what opens something. These words raise the question: one that is missing costs a leak, one too many a short
 * wait. Only where no model answers do those for passwords and keys decide. They are written as `forSearch` gives them, without
 * accents and hamzas.
 */

/** Also within a longer word. */
const PARTS = [
  "passw|pass[ _-]?(?:phrase|code)|pwd|mot de passe|contrasen|senha|palavra[ -]passe",
  "geheim(?:nummer|zahl|wort)|secret number|numero se[cg]ret",
  "kennwort|zugangscode|digicode|wachtwoord|losenord|adgangskode|kodeord|passord|lykilor|salasana",
  "hasl[oa]|hesl[oa]|gesl[oa]|jelsz[oa]|lozink|zaporka|slaptazod|salasona|pasahitza|fjalekalim",
  "парол|лозинк|құпия сөз|нууц үг|პაროლ|գաղտնաբառ|συνθηματικ|κωδικος? προσβασης",
  "كلم(?:ه|ات) (?:ال)?سر|مرور|(?:رقم|ارقام|رمز|كود) (?:ال)?سر[يی]|با?س ?وو?رد",
  "پس ?وو?رد|پاس ?ورڈ|رمز (?:عبور|ورود)|گذرواژه|סיסמ",
  "पासवर्ड|कूटशब्द|পাসওয়ার্ড|கடவுச்சொல்|పాస్\u200c?వర్డ్|ಪಾಸ್\u200c?ವರ್ಡ್|പാസ്\u200c?വേഡ്|પાસવર્ડ|ਪਾਸਵਰਡ|የይለፍ ቃል",
  "密[码碼]|口令|暗証|合言葉|パスワ|パスコ|비밀 ?번호|비번|패스워드|암호",
  "รหัสผ่าน|พาสเวิร์ด|mat khau|kata (?:sandi|laluan)|nenosiri|nywila|ລະຫັດຜ່ານ|ពាក្យសម្ងាត់|စကားဝှက်",
  "(?:wlan|wi-?fi|wpa|netzwerk|network)[ _-]?(?:schlussel|key)",
].join("|");
/** Within a longer word they would mean something else. */
const WORDS =
  "tan|pw|pswd|mdp|psk|pin|puk|clave|parola d.ordine|parol[aeiu]?|parolele|sifre(?:si|m|ler|leri)?|sifrə|sandi|(?:ال)?باس|пин|פין|secret code|code secret";

/** Parts for larger expressions, which read folded text. What is called so is a secret, whatever it looks like. */
export const SECRET = `${PARTS}|(?<!\\p{L})(?:${WORDS})(?!\\p{L})`;
/** A road may lead over a pass: there the sentence goes on, and sets no value. */
const GOES_ON = String.raw`\.\p{L}{2,5}\s|[.,;]? (?!(?:is|ist|lautet|est|es|e|ar|er|je)\s|[\p{L} ]{1,30}(?:\([^()]{1,30}\))?\s?[:=])\p{L}`;
/**
 * These may be some: people travel and ski with a pass too, and a hotel tells them where there is Wi-Fi. A secret is meant where a
 * value is set.
 */
export const PASSWORD = `${SECRET}|wlan|wi-?fi|(?<!\\p{L})passe?(?!\\p{L}|${GOES_ON})|secret(?=\\\\?["']?\\s?[:=])`;
const IS_PASSWORD = new RegExp(PASSWORD, "u");
const IS_SECRET = new RegExp(SECRET, "u");
/** At the end of a name, as in settings. */
const IS_KEY =
  /(?:(?:^|[^\p{L}]|api|access|auth|private|secret)(?:key|token|secret|credentials?)|(?:^|[_-])pass)[^\p{L}\p{N}]*$/u;
/**
 * What numbers places, goods, firms or invoices opens nothing. In Chinese, 代码 is what a service sends only behind a word that says
 * so. A part for larger expressions, too.
 */
export const CODE =
  "(?:(?<!(?:sort|post(?:al)?|zip|area|bar|strich)[ _-]?|uni)code|kod|codigo|codice|код|κωδικ|קוד|كود|رمز|کد|कोड|(?<![号號编編代条條形])[码碼]|(?:安全|[验驗][证證]|一次性)代[码碼]|暗号|コード|코드|รหัส|ma so)(?! (?:postal|(?:ال)?بريد))";
const IS_CODE = new RegExp(CODE, "u");
/** What is called the number of something was given out with it. */
const IS_NUMBER =
  /num[mb]?er|referen[cz]|(?:nr|(?<!\p{L})(?:no|id|n[°º]))(?!\p{L})|номер|αριθμ|رقم|[号號编編]|번호|numara|cislo|szam/u;

/** Before what a program shows to a service, as in "Authorization: Bearer …". A part for larger expressions, too. */
export const SIGN_IN = String.raw`(?:["'\x60]?authori[sz]ation\\?["'\x60]?\s?[:=,]\s?\\?["'\x60]?[a-z-]{3,20}|(?<![\p{L}\p{N}])bearer)\s{1,3}`;

/** Alone, the word is also a formal notice, as in most contracts and letters of lawyers, with its days and sums. */
const ARABIC_ALARM = "(?:جهاز|اجهزه|نظام|لوحه|اطفاء|ايقاف|تعطيل|تشغيل|تفعيل) (?:ال)?انذار";

/**
 * What opens when somebody turns or presses something in an order, which they may tell in words. The locks of programs are
 * files, such as `yarn.lock`, `package-lock.json` and `.~lock.a.xlsx#`. A part for larger expressions, too.
 */
export const LOCK = [
  "[ck]ombina[tc]?i",
  "tresor(?!erie)|schloss|schliessfach|geldkassette|alarm|padlock|lock ?box|kluis|hangslot|coffre|cadenas|caja fuerte|candado",
  "cofre|cadeado|cassaforte|lucchetto|allarme|kassaskap|hanglas|pengeskab|hængelas|kassakaapp|sejf|klodk|zamek|trezor|kilit",
  `сейф|замок|сигнализац|χρηματοκιβωτι|λουκετ|συναγερμ|כספת|מנעול|אזעקה|خزنه|قفل|${ARABIC_ALARM}|گاوصندوق|तिजोरी`,
  "保险[箱柜]|保險[箱櫃]|门锁|門鎖|挂锁|警报|报警|金庫|南京錠|금고|자물쇠|(?<![\\p{L}~]|\\p{L}\\.)(?:safe|vault|lock|locker|keypad|spind)(?!\\p{L}|\\.(?:git|json|ya?ml|hcl))",
].join("|");
const IS_LOCK = new RegExp(LOCK, "u");

const MOST_KNOWN = 1000;

/** The same line, or the heading of a column, is looked at for each value in it. */
function remembering(decide: (text: string) => boolean): (text: string) => boolean {
  const known = new Map<string, boolean>();
  return (text) => {
    const decided = known.get(text) ?? decide(text);
    if (known.size >= MOST_KNOWN) known.clear();
    known.set(text, decided);
    return decided;
  };
}

/** Named so, a plain word can be a password too. */
export const namesPassword = remembering((text) => IS_PASSWORD.test(forSearch(text)));

export const namesSecret = remembering((text) => IS_SECRET.test(forSearch(text)));

export const namesKey = remembering((text) =>
  IS_KEY.test(forSearch(text.replace(/(?<=[a-z\d])(?=[A-Z])/g, "_"))),
);

export const namesLock = remembering((text) => IS_LOCK.test(forSearch(text)));

/** Named so, a number can open a door, an alarm or a safe. */
export const namesCode = remembering((text) => IS_CODE.test(forSearch(text)) || namesPassword(text));

/** By such a code a program says how something has ended. */
export const namesResult = remembering((text) =>
  /(?:status|exit(?:ed with)?|error|return|response)[ _-]?code[^\p{L}\p{N}]*$/u.test(forSearch(text)),
);

/** The number of a lock may open it. */
export const namesNumber = remembering((text) => IS_NUMBER.test(forSearch(text)) && !namesLock(text));
