import { expect, test } from "vitest";
import { GROUPED_TELEPHONE } from "./index.ts";

test.each([
  ["هاتف 079 555 0142 أو +962 6 461 2345.", ["079 555 0142", "+962 6 461 2345"]],
  ["للتواصل: ٠٧٩ ٥٥٥ ٠١٤٢، و04-123-4567", ["٠٧٩ ٥٥٥ ٠١٤٢", "04-123-4567"]],
  ["من 05-06-2026 إلى 2026-12-28، ٠ ١ ٢ ٣ ٤ ٥ ٦ ٧ ٨ ٩ ١٠، 0795550142", []],
  ["JO94 CBJO 0010 0000 0000 0131 0003 02", []],
])("in %j the numbers of telephones are found, and no date, count or account", (text, numbers) => {
  const parts = text.split(GROUPED_TELEPHONE);
  expect(parts.filter((_, index) => index % 2)).toEqual(numbers);
});
