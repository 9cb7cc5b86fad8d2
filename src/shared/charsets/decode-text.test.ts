import { expect, test, vi } from "vitest";
import { decodeText } from "./decode-text.ts";

test.each([
  ["Gr\xf6\xdfe;L\xe4nge", "Größe;Länge"],
  ["cr\xe9\xe9e\x85", "créée…"],
  ["\xd0\xd5\xc3\xfb,A\r\n\xc0\xee\xcb\xc4,B\xb8\xf6", "姓名,A\r\n李四,B个"],
  ["E\x816\xb10=\x810\x865mv\x810\x855 \xd5\xc5\xce\xb0", "Eₖ=½mv² 张伟"],
  ["\xe3\xd1\xcd\xc8\xc7 \xc8\xc7\xe1\xda\xc7\xe1\xe3", "مرحبا بالعالم"],
  ["\xca\xe6\xe4\xc9 47 / \xc8\xe4 98", "تونة 47 / بن 98"],
  ["\xc8\xd5\xc6\xda", "日期"],
  ["\xff\xfeG\0\xf6\0", "Gö"],
  ["Gr\xc3\xb6\xc3\x9fe \xe5", "Größe "],
])("the encoding of %j is told from its bytes", (bytes, text) => {
  expect(decodeText(Buffer.from(bytes, "latin1"))).toBe(text);
});

test("a name alone in a file is Chinese on a Chinese system, though its bytes are Arabic letters too", () => {
  const options = new Intl.DateTimeFormat("zh-CN").resolvedOptions();
  const system = vi.spyOn(Intl.DateTimeFormat.prototype, "resolvedOptions").mockReturnValue(options);
  expect(decodeText(Buffer.from("\xcd\xf5\xe6\xc3", "latin1"))).toBe("王婷");
  system.mockRestore();
});
