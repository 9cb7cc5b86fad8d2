/** In the language of the card: "是User的妹妹" would be none. */
function wordForUser(text: string): string {
  if (/\p{Script=Han}/u.test(text)) return "你";
  return /\p{Script=Arabic}/u.test(text) ? "المستخدم" : "User";
}

/** A card's text for people: "{{char}} is a ferryman" names him. */
export const withNames = (text: string, name: string): string =>
  text.replace(/\{\{\s*char\s*\}\}/gi, () => name).replace(/\{\{\s*user\s*\}\}/gi, wordForUser(text));
