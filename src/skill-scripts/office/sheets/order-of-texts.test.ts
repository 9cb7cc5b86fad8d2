/*
 * Sorts each case's names, reversed first, with the comparator for its language tag and expects
 * the listed order back.
 */
import { expect, test } from "vitest";
import { orderOfTexts } from "./order-of-texts.ts";

test.each([
  [
    "of the mainland by their strokes, then by the kind of these, short names first",
    "zh-u-co-stroke",
    "丁一 马丽 王晨（女） 王　毅 王小洪 尤权 邓军 艾山 艾尼瓦尔·吐尔逊 朱玉 刘洋 孙芳 苏平 杨光 张伟 陆明 陈晨 林静 罗兰 周杰 郑爽 赵敏 胡军 郭靖 黄蓉 薛蛮子",
  ],
  ["in traditional writing by its own", "zh-Hant-u-co-stroke", "王大明 林小美 范一平 張三 陳立 黃國華 蔡英"],
  [
    "with characters that the official table lacks",
    "zh-u-co-stroke",
    "9号 10号 A组 王五 張三 陳立 黃國華 爨宝子",
  ],
  [
    "in Arabic as though hamzas were left out, as many people do",
    "en",
    "إبراهيم ابراهيم أحمد احمد إسراء أسماء اسماء آمنة أنس اياد إيمان بدر عائشة عايشة فاطمة فاطمه محمد منال منى مؤيد هدى هدي هدية",
  ],
  ["in Persian, where آ is a letter of its own", "fa", "آرش ابراهیم احمد پرویز وحید هادی"],
])("names %s", (_, language, names) => {
  const expected = names.split(" ");
  // The sort is stable and would leave ties reversed, so even هدى and هدي need a strict order.
  expect([...expected].reverse().sort(orderOfTexts(language))).toEqual(expected);
});
