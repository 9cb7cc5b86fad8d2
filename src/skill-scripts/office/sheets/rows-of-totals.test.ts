/*
 * Makes a sheet with a section, one dated row and four rows of totals, then checks which column
 * formulas reach the total rows and how cells are aligned.
 */
import { expect, test } from "vitest";
import { madeWorkbook } from "../testing/made-workbook.ts";

test("a total of its own column alone shows no 0 under the formulas of others, and its name stands beside dates as texts do", async () => {
  const columns = [
    { header: "Date", format: "date" },
    { header: "km", format: "integer" },
    { header: "km × 0.45", format: "decimal", formula: '=IF(A{row}="",0,B{row}*Rates!$B$2)' },
    { header: "Tickets", format: "decimal" },
    { header: "Sum", format: "decimal", formula: "=SUM(C{row}:D{row})" },
  ];
  const rows = [
    { section: ["Sorel"] },
    ["2026-12-03", 76, null, 6.5],
    { total: ["Sorel together", "=SUM(B3:B3)"] },
    { total: ["All tickets", null, null, "=D3"] },
    { total: ["All matters", null, null, null, "=E4"] },
    { total: ["Still to come"] },
  ];
  const rates = { name: "Rates", columns: [{ header: "Year" }, { header: "€" }], rows: [[2026, 0.45]] };
  const { workbook } = await madeWorkbook([{ name: "Trips", columns, rows }, rates]);
  const sheet = workbook.getWorksheet("Trips");
  const formulas = [3, 4, 5, 6, 7].map((row) =>
    ["C", "D", "E"].map((column) => sheet?.getCell(`${column}${row}`).formula ?? ""),
  );
  const kilometres = (row: number) => `IF(A${row}="",0,B${row}*Rates!$B$2)`;
  // Row 4 has a sum in B, so C counts, and E too. Row 5 has only D, enough for E but not for C.
  // Row 6 keeps its own E4, and row 7 has just a name, which counts as no figure.
  expect(formulas).toEqual([
    [kilometres(3), "", "SUM(C3:D3)"],
    [kilometres(4), "", "SUM(C4:D4)"],
    ["", "D3", "SUM(C5:D5)"],
    ["", "", "E4"],
    ["", "", ""],
  ]);
  // Column A holds dates, so A3 goes right, while the section in A2 and the name in A4 go left.
  const sides = ["A2", "A3", "A4", "D3", "E3"].map((cell) => {
    const { horizontal, indent = 0 } = sheet?.getCell(cell).alignment ?? {};
    return `${horizontal} ${indent}`;
  });
  // Only the last column touches the edge of the table.
  expect(sides).toEqual(["left 1", "right 0", "left 1", "right 0", "right 1"]);
});
