import { expect, test } from "vitest";
import { isFigureColumn } from "./look.ts";

test("amounts line up on the right in any currency, and codes, dates and telephones don't", () => {
  const figures = ["62,00 €|1.240,50 €|–", "EUR 5|CHF 1’240.50|7 PLN", "$1.2M|(5)|−3%|US$ 5", "3万|5元"];
  const texts = ["12.5.2026", "2026-01-02", "030 123-45", "Q1|Q2", "§ 5|§ 6", "DIN 5", "Room 5", "5a", "–"];
  const isFigures = (column: string) => isFigureColumn(column.split("|"));
  expect([...figures, ...texts].filter(isFigures)).toEqual(figures);
});
