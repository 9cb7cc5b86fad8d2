import { decoderOf } from "../../../../shared/charsets/index.ts";

const bytesFrom = (first: number) => Array.from({ length: 256 - first }, (_, at) => first + at);

/** Each character of one or two bytes beyond ASCII, percent-encoded. Node.js can only decode the older charsets. */
function spellingsIn(charset: string): Map<string, string> {
  const decode = decoderOf(charset);
  const singles = bytesFrom(0x80).map((byte) => [byte]);
  const pairs = bytesFrom(0x81).flatMap((lead) => bytesFrom(0x40).map((trail) => [lead, trail]));
  const spellings = [...singles, ...pairs].map((bytes): [string, string] => [
    decode(Uint8Array.from(bytes)),
    bytes.map((byte) => `%${byte.toString(16).toUpperCase()}`).join(""),
  ]);
  return new Map(spellings.filter(([character]) => character !== "\uFFFD"));
}

/** A form's body in the charset of its page, as a browser sends it. In UTF-8 the system would store other letters. */
export function formIn(charset: string, utf8Form: string): string {
  if (charset.startsWith("utf")) return utf8Form;
  const spellings = spellingsIn(charset);
  const spell = (character: string) =>
    spellings.get(character) ?? encodeURIComponent(`&#${character.codePointAt(0)};`);
  return utf8Form.replace(/(?:%[89A-F][\dA-F])+/g, (run) => [...decodeURIComponent(run)].map(spell).join(""));
}
