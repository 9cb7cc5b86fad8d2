/** Of a workbook's number format: a text in quotes or behind a backslash, what only takes up room or gives a colour, a place for a digit, or a sign. */
const FORMAT_PART = /"([^"]*)"|\\(.)|[_*].|\[[^\]]*\]|(0)|([-+/() ])/gu;

/**
 * A format such as `0000` or `"INV-"0000` makes the number 12 a code, 0012 or INV-0012. Empty for a number that its
 * format does not fill up.
 */
export function numberAsCode(number: number, format: string | undefined): string {
  const [forPositive = ""] = format?.split(";") ?? [];
  const places = [...forPositive.matchAll(FORMAT_PART)].filter(([, , , place]) => place).length;
  if (places < 2 || forPositive.replace(FORMAT_PART, "") || !Number.isSafeInteger(number) || number < 0)
    return "";
  const digits = String(number).padStart(places, "0");
  let used = 0;
  return forPositive.replace(FORMAT_PART, (_, quoted = "", escaped = "", place = "", sign = "") => {
    if (!place) return quoted + escaped + sign;
    // The first place takes all digits that are too many.
    const start = used;
    used += start ? 1 : digits.length - places + 1;
    return digits.slice(start, used);
  });
}
