import { expect, test } from "vitest";
import { decodeMail } from "./index.ts";

const STYLE = " ".repeat(20_000);
const HTML = '<meta charset="big5">\xaew\xa6s\xb9w\xc4\xb5';

test.each([
  // A declaration that the bytes don't bear out.
  ["", "\xbf\xe2\xb4\xe6\xd4\xa4\xbe\xaf", "库存预警"],
  ["", "HX-200 \xca\xa3 38 \xd4\xaa", "HX-200 剩 38 元"],
  ["us-ascii", "HX-200 \xb5\xf8 38 \xd4\xaa", "HX-200 跌 38 元"],
  ["utf-8", "HX-200 \xb5\xf8 38 \xd4\xaa", "HX-200 跌 38 元"],
  ["iso-8859-1", "\xbf\xe2\xb4\xe6\xd4\xa4\xbe\xaf", "库存预警"],
  ["iso-8859-1", "Gr\xc3\xb6\xc3\x9fe", "Größe"],
  ["gbk", "\xe5\xba\x93\xe5\xad\x98", "库存"],
  ["windows-1256", "\xd9\x84\xd8\xa7", "لا"],
  ["utf-8", `${STYLE}\xbf\xe2\xb4\xe6`, `${STYLE}库存`],
  ["us-ascii", HTML, '<meta charset="big5">庫存預警'],
  ["", "\x1b$B:_8K\x1b(B", "在庫"],
  // A right one stands, however odd the text.
  ["gb2312", "\xc4\xbf", "目"],
  ["iso-8859-1", "GR\xd6\xdfE \x93\xc4\xd6\x94 \x97\x97\x97\x97\x97", "GRÖßE “ÄÖ” —————"],
  ["shift_jis", "\x8d\xdd\x8c\xc9\x82\xaa\x95s\x91\xab", "在庫が不足"],
  ["euc-kr", "\xc0\xe7\xb0\xed \xba\xce\xc1\xb7", "재고 부족"],
  ["windows-1256", "\xc7\xe1\xe3\xce\xd2\xe6\xe4", "المخزون"],
  ["koi8-r", "\xfa\xc1\xd0\xc1\xd3\xd9", "Запасы"],
])("a mail that declares %j and holds %.40j reads as it was meant", (charset, bytes, text) => {
  expect(decodeMail(Buffer.from(bytes, "latin1"), [`text/plain; charset=${charset}`])).toBe(text);
});
