/*
 * Pins down in which order mixed Arabic, Hebrew and Latin lines are kept, marked and read, with
 * tables of typed texts and what must come of them. One group checks which stretches stay whole
 * and where invisible signs go, and placesAsShown stands in for the screen where the visible
 * result matters. Another asks from which side a line, a column, a letter or a conversation runs,
 * alone or among neighbours. A third takes the way back, from what readers see to the number that
 * was meant, and collects both orders where nothing decides. Several tests feed a result back in,
 * since marking twice must change nothing.
 */
import { expect, test } from "vitest";
import {
  asTyped,
  directionOf,
  directionOfColumn,
  directionOfLines,
  directionOfMost,
  directionWithin,
  partsInOrder,
  partsOfLineInOrder,
  turnsNumbers,
  unclearRowsIn,
  withArrowsTurned,
  withNumbersAsRead,
  withNumbersInPlace,
  withOrderSigns,
  withoutOrderSigns,
  withSignsInLine,
  withSignsInParts,
} from "./index.ts";
import { placesAsShown } from "./shown-order.ts";

// An empty list says that nothing may be kept, which matters as much as the full ones. By
// areAmounts, 78 80 65 223 are marks with their sum, as 446 is twice 223, and 4500 5200 3800 4100
// are all round and close. But 2150 2875 3640 stays whole, because 2875 is not round, the spread
// is above 20 and the sum is not twice 3640.
test.each([
  ["هاتف 079 555 0142 أو +962 6 461 2345.", ["079 555 0142", "+962 6 461 2345"]],
  ["للتواصل: ٠٧٩ ٥٥٥ ٠١٤٢، و04-123-4567", ["٠٧٩ ٥٥٥ ٠١٤٢", "04-123-4567"]],
  ["من 05-06-2026 إلى 15/01/2027 أو 12 يومًا، 0795550142", ["05-06-2026"]],
  ["الفاتورة 2026-031، والطلب 2026-118، والعقد 118-04.", ["2026-031", "2026-118", "118-04"]],
  ["الملف 45-0093 والغرفة 12-3، والتشغيلة (21)4500-118، وNG-2026-118", ["45-0093", "12-3", "(21)4500-118"]],
  [
    "المناوب 99\u00a012\u00a034\u00a056 أو 9912 3456 أو 044 - 1027",
    ["99\u00a012\u00a034\u00a056", "9912 3456", "044 - 1027"],
  ],
  ["درجاته 78 78 79 77 65 عربي حساب، و٧٨ ٨٠ ٦٥، و۱۷ ۱۸٫۵ ۲۰، و78 - 80 - 90 - 100، والغرف 101 102 103", []],
  [
    "أموكسيل (Amoxil): 1 - 0 - 2، ميتفورمين 850 ملغ: 1 – 0 – ½، كونكور 5 1 - 0 - 2 500 ملغ، يوم 28 - 12 - 2026",
    ["1 - 0 - 2", "1 – 0 – ½", "1 - 0 - 2"],
  ],
  ["ציוני יוסי 95 100 98 0 לפי הסדר, טלפון 052 123 4567", ["052 123 4567"]],
  ["رواتبهم 4500 5200 3800 4100، والفواتير 2027-001 2027-002 2027-003", ["2027-001", "2027-002", "2027-003"]],
  ["خذ 1½ قرص، أو 1 1/2، بجدول 1–0–0–½ وبنسبة 5%-10%", ["1½", "1 1/2", "1–0–0–½", "5%-10%"]],
  [
    "مورفين 2-4 mg IV q4h PRN، ثم 40 mg SC OD، حيث 100 units = 1 mL، ومحلول 5 % Dextrose",
    ["2-4 mg IV q4h PRN", "40 mg SC OD", "100 units = 1 mL", "5 % Dextrose"],
  ],
  [
    "20 يناير 2027 · 18:00، الجلسة 50 min · 40 JOD، والشحنة 1.6 · 10⁻¹⁹ C، والعزم 9.8 N · m، و3 · 4 = 12",
    ["50 min", "40 JOD", "1.6 · 10⁻¹⁹ C", "9.8 N · m"],
  ],
  [
    "هاتف 065341200 / WhatsApp 0795550011، القسط 1500 / Bus 240 أو 1500/Bus 240، ذكور / إناث: 52 / 49، من 1500 - 2000",
    [],
  ],
  [
    "التاريخ: 2/1/2027 / Date: 2 January 2027، ذكور - إناث - المجموع: 9 - 8 - 17، هاتف 065341200 0795550011",
    [],
  ],
  [
    "للاستفسار WhatsApp 0795550011 / 065341200، الصفوف 3-2 - 4-1، وخذ 1 / 0 / 2 أو 5 mg / ml من 2026-09-04 05.44.txt",
    ["WhatsApp 0795550011", "3-2", "4-1", "1 / 0 / 2", "5 mg / ml", "2026-09-04 05.44.txt"],
  ],
  [
    "للتغيير: WhatsApp 0500 111 222 / 011 465 2200، أو Fax (011) 465 2200 أو GSM 0500 111 222/+966 50 011 1222 للحجز",
    ["WhatsApp 0500 111 222", "011 465 2200", "GSM 0500 111 222", "+966 50 011 1222"],
  ],
  [
    "المجاني 800 124 4455 والبنك 92000 3344 والواتس 966 55 882 4471، أو 11 455 2290، حساب 1234 5678 9012 3456، هوية 784 1990 1234567 1 أو 555 512 588",
    [
      ...["800 124 4455", "92000 3344", "966 55 882 4471", "11 455 2290"],
      ...["1234 5678 9012 3456", "784 1990 1234567 1", "555 512 588"],
    ],
  ],
  ["الدرجات 78 80 65 223، والأسعار 1250.50 980.25 أو 350 420 1270، والحضور 120 45 165 في 2026 150", []],
  // Nothing tells three fees from the one number of three offices.
  [
    "للحي القريب والمتوسط والبعيد: 2150 2875 3640 أو 2150، 2875، 3640، هاتف الإدارة والمالية والنقل: 800 124 4455",
    ["2150 2875 3640", "800 124 4455"],
  ],
  ["العيادة (WhatsApp +966 50 011 1222، Fax 04 224 55 66)", ["WhatsApp +966 50 011 1222"]],
  ["أحمد / سمير: 079 555 0142 / 079 555 0143", ["079 555 0142", "079 555 0143"]],
  [
    "الفاتورة 2027-001 USD 500، وInvoice No. 2027-001 أو Tel.: +962 6 555 1234، والرابط https://a.example/b/ هنا",
    ["2027-001", "Invoice No. 2027-001", "Tel.: +962 6 555 1234", "https://a.example/b/"],
  ],
  [
    "للطوارئ 800-4488 أو +971 (0)50 310 4400 أو +20 (2) 2418-0000 أو 04/224 5566 أو 04 - 224 5566، 235-1200",
    ["800-4488", "+971 (0)50 310 4400", "+20 (2) 2418-0000", "04/224 5566", "04 - 224 5566", "235-1200"],
  ],
  [
    "المطالبة 2026/4471-09 والرخصة 1120-77-3 والوثائق 3/2026-15، 26-447، 2026–4471",
    ["2026/4471-09", "1120-77-3", "3/2026-15", "26-447", "2026–4471"],
  ],
  ["المدة 05/01/2027 - 04/01/2028 أو 1/2027-3/2027، يوم 15/01/2027", ["1/2027-3/2027"]],
  ["جناحك 4711-B، والشقة 12/A، والطراز HC-22", ["4711-B", "12/A"]],
  ["فاتورة-2027-001.pdf وعقود/2027_002-نهائي.docx", ["2027-001.pdf", "2027_002"]],
  ["الرابط https://pay.test/?id=2026-031 هنا", []],
  ["JO94 CBJO 0010 0000 0000 0131 0003 02", []],
  ["الشحنة 1.6×10⁻¹⁹ C، والتسارع (9.8 m/s²).", ["1.6×10⁻¹⁹ C", "9.8 m/s²"]],
  ["من -196 °C إلى +8%، بزاوية 30°", ["-196 °C", "+8%", "30°"]],
  ["يُحفظ بين 5 °م و40 °م، أو -5 °م، أو 7°م، واكتب %s و%1$s", ["-5", "7", "%s", "%1$s"]],
  ["بما أن 3x + 5 = 11 فإن س = -2، و2π√((m+M)/k)", ["3x + 5 = 11", "-2", "2π√((m+M)/k)"]],
  ["التفاعل 2NaHCO₃ → Na₂CO₃ + H₂O + CO₂ ينتج Ca²⁺", ["2NaHCO₃ → Na₂CO₃ + H₂O + CO₂", "Ca²⁺"]],
  [
    "ملح (NH₄)₂SO₄ وأيون ([Cu(NH₃)₄]²⁺)، حيث [H⁺] = 10⁻³ mol/L أو [OH⁻] أو y = (a + b)",
    ["(NH₄)₂SO₄", "[Cu(NH₃)₄]²⁺", "[H⁺] = 10⁻³ mol/L", "OH⁻", "y = (a + b)"],
  ],
  ["مادة 1,2-dichloroethane مع H₂ + O₂ → 2H₂O (l) هنا", ["1,2-dichloroethane", "H₂ + O₂ → 2H₂O (l)"]],
  ["بين 20-25 °C أو 60° C (حوالي 5 L) في البند (3) (4) والمرجع [7]", ["20-25 °C", "60° C", "5 L"]],
  [
    "شبكة 5G وسعة 16 GB من 10 000 V - أو 5-10 kg، و1 250 300 درهم",
    ["5G", "16 GB", "10 000 V", "5-10 kg", "1 250 300"],
  ],
  ["3 أشهر × 350 = 1050 JOD، س + 2 = 7 m، و3 × 5 = 15 دينارًا، A) 5 m B) 7 m", ["1050 JOD", "7 m"]],
  ["3 صغير (S)، 6 وسط (M)، (مقاس L)، 1 كبير", ["6", "1"]],
  ["دفع عمر 340 Samir 200، خصم 25% وسعر 95 € في 2024 Microsoft", []],
  [
    "وثيقة 784-1990-1234567-1 وبطاقة 4567 1234 9876 5434 وهاتف 00971 4 338 2200 أو (04) 3382200، و10 000 دينار",
    ["784-1990-1234567-1", "4567 1234 9876 5434", "00971 4 338 2200", "(04) 3382200", "10 000"],
  ],
  ["في عام 2026 15 طالبًا، بين 9:00 - 17:00، 2026-12-28 14:30", ["2026-12-28"]],
  ["أيون SO42− وCl- وe- سالب", ["SO42−", "Cl-", "e-"]],
  ["A- الماء B- النار، 1- السؤال", []],
  ["بـ≥ 1 m، ممتاز: ≥ 90 درجة، يُحفظ < 25 °C، 3 < س < 7", ["≥ 1 m", "≥ 90", "< 25 °C"]],
  ["بنسبة 1 : 10 ثم 1:20 بعد 9:00 - 17:00، وينتج AgCl↓ أبيض", ["1 : 10", "AgCl↓"]],
  ["إذا كان 12 − 15 = −3 فهل هو سالب", ["−3"]],
  [
    "القسط: 1,400 ÷ 9.5 × 4.5 = 663 دينارًا، والباقي = 25 - 3 = 22 طالبًا، أو 25-3=22 طالبًا، والمعدل (20 + 15) ÷ 2 ≈ 17.5 من 20",
    [],
  ],
  [
    "الباقي 10 000 − 2 500 = 7 500 دينار، واشتراك Zoom: 120 ÷ 12 = 10 دنانير، والفاتورة 2027-001 = 500 دينار",
    ["10 000", "2 500", "7 500", "120", "12", "10", "2027-001"],
  ],
  ["القسط 1,250 – 5% = 1,187.50 دينارًا، أو 25–3=22 طالبًا، ثم 1,400 − 700", []],
  ["الباقي 50 − 20 = 30 (دينار)، أو 30 − 10 = 20 [دينار]", []],
  ["الباقي 50 − 20 = 30 *دينار*", []],
  ["الرحلة 35 x 9 = 315 دينارًا، أو 5x30=150 دينار", ["35 x 9", "315", "5x30", "150"]],
  [
    "خلال 5 – 7 أيام، 9:00 – 17:00 يوميًا، 1 – 0 – 2 حبة، 2 x = 10 حيث، والحضور 22 ÷ 25 = 88%",
    ["1 – 0 – 2", "2 x = 10"],
  ],
  ["سخّن ≥ 85 °C، والمجمّد ≤ −18 °C، والملح ≤ 2.5 % في العلبة", ["≥ 85 °C", "≤ −18 °C", "≤ 2.5 %"]],
  ["الملح: NaCl % = V × C / (10 × m)، وينتج CO₂ ↑", ["NaCl % = V × C / (10 × m)", "CO₂ ↑"]],
  [
    "2 ≤ الحرارة ≤ 8، الكتلة × 9.8 m/s² = 5 N، رواتب 2026 = 120 − 15 = 105 JOD",
    ["9.8 m/s²", "5 N", "105 JOD"],
  ],
  [
    "المجال [4.0 ; 4.6]، والناتج (2.5 ± 0.3) % في الكلوريد - 2.docx",
    ["[4.0 ; 4.6]", "(2.5 ± 0.3) %", "2.docx"],
  ],
  ["أضف 2 L Acetone إلى محلول Visual C++ ثم −5 € و-5", ["2 L Acetone", "Visual C++", "−5 €", "-5"]],
  [
    "أضف KCl 15 % أو ١½ قرص، وقال «5 mg now, then 40 mg daily.» و«Give it today» و«100 units/mL»",
    ["KCl 15 %", "١½", "5 mg now, then 40 mg daily.", "100 units/mL"],
  ],
  ["Panadol 120mg/5ml: 6 مل كل 6 ساعات، وPanadol 250mg/5ml:3–4 مل", ["6", "3–4"]],
  ["الكمية: Concor 5mg 1 علبة، وEltroxin 50 mcg 1½ حبة، وTimolol - 2 قطرة", ["1", "1½", "2"]],
  ["Panadol 500mg: ۶ میلی‌لیتر، Vitamin B12 1/2 قرص، Concor 5 1 حبة", ["۶", "1/2", "1"]],
  ["Concor 5mg: 6 טבליות, iPhone 15, 3 יחידות", ["6", "3"]],
  [
    "iPhone 15 جديد، Windows 11 على الجهاز، الإصدار 2.0 من Word 2019 هو، Visual C++ 2019 هو، AB12 3456 متوفرة",
    [],
  ],
  [
    "June 5, 2024 في عمان، Open 9:00 - 17:00 يوميًا، localhost:8080 على، x - 2 حيث، Tel 99 12 34 56 أو، Tel 044 - 1027 أو، 0.5% 1 قطرة",
    [],
  ],
  ["المقاس 160 × 85 × 74، أو 90×200، أو 160 × 85 × 74 cm، و2 × 3 + 4", ["74 cm"]],
  ["المقاس 160 x 85 x 74 سم", ["160 x 85 x 74"]],
  ["الأطوال 3, 5, 8 m، و5 + س، و5 in stock today، وuser+tag@x.com", ["8 m", "5 in stock today"]],
])("of %j only what is written from the left keeps its order as a whole", (text, kept) => {
  // Kept stretches stand at odd places, with the text around them at even ones. Comparing the
  // whole list makes a stretch that is kept by mistake, or cut in two, fail just like one that is
  // missing.
  expect(partsInOrder(text).filter((_, index) => index % 2)).toEqual(kept);
});

// The second column is what the eye meets from left to right, so a sum read from the right looks
// reversed there. Brackets appear as typed and not mirrored, since only places are turned: (9-5)
// ends as )5-9(. A negative such as (-5), a mixed number such as 1 1/2 and a code such as 2027-001
// keep their inner order. The rows with 2x and with Hebrew words stay from the left.
test.each([
  ["اقسم: 36 ÷ 4 = ......", "...... = 4 ÷ 36"],
  ["36÷4=......", "......=4÷36"],
  ["345 - 127 = ؟", "؟ = 127 - 345"],
  ["5. 45-12 = ......", "...... = 12-45 .5"],
  ["احسب: 10 - 3 - 2 = 5", "5 = 2 - 3 - 10"],
  ["(9-5) × 2 = 8", "8 = 2 × )5-9("],
  ["٤٥-١٢=٣٣", "٣٣=١٢-٤٥"],
  ["الناتج: 36 : 4 = 9", "9 = 4 : 36"],
  ["احسب: 1 1/2 + 2 1/4 = ......", "...... = 2 1/4 + 1 1/2"],
  ["احسب: 3 - (-5) + √16 = 12", "12 = √16 + (-5) - 3"],
  ["ضع علامة: 5 + ...... > 18", "18 > ...... + 5"],
  ["الناتج: 2x + 5 = 11", "2x + 5 = 11"],
  ["فاتورة 2027-001 = 500", "500 = 2027-001"],
  ["الصف: 3-2 = 25", "25 = 3-2"],
  ["חשבו: 36 ÷ 4 = 9", "36 ÷ 4 = 9"],
])(
  "of %j readers see %j: a sum in figures runs to one side as a whole, in Arabic from the right",
  (typed, seen) => {
    // The signs go in first, since they decide what placesAsShown works out. Its places index the
    // signed text, so the characters must be picked from `signed` and not from `typed`.
    const signed = withSignsInLine(typed, "rtl");
    const shown = placesAsShown(signed, "rtl").map((place) => signed.charAt(place));
    // In a line from the right, the label typed first comes out last, so it is cut from the end
    // together with the marks. Behind a colon, a label matches only with four or more letters or
    // blanks. A row with a shorter one would leave it in the result and fail.
    expect(asTyped(shown.join("")).replace(/[\u200e\u200f]| ?:?[\p{L}\s]{4,}$/gu, "")).toBe(seen);
  },
);

// 966 53 904 1175 is digits and blanks alone, just like the fees, so both are unclear. The numbers
// with a leading 0 or a plus are settled by that sign. The marks never come up, because none is
// above 100 and areAmounts therefore takes them for several.
test("what may be several numbers is told from what can only be one, and then only the named one keeps its order", () => {
  const line =
    "الرسوم 2150 2875 3640، هاتف 966 53 904 1175 أو 079 555 0142 أو +962 6 461 2345، الدرجات 78 80 65 92";
  const [fees, telephone] = ["2150 2875 3640", "966 53 904 1175"];
  expect(unclearRowsIn(line)).toEqual([fees, telephone]);
  // Once a list of names is given, a row that may be several numbers is kept only if it is named.
  // The fees therefore drop out, while the two numbers that are certain stay without being named.
  const kept = partsInOrder(line, [telephone]).filter((_, index) => index % 2);
  expect(kept).toEqual([telephone, "079 555 0142", "+962 6 461 2345"]);
});

// These are 200,000 letters and digits without a blank, the kind of text on which an expression
// that looks back from each digit gets slow. No time is measured, so a regression shows as a slow
// run or a timeout and not as a wrong value.
test("a picture that was pasted as letters in quotation marks is read as fast as any text", () => {
  const text = `{"صورة": "${"Ab1c".repeat(50_000)}"}`;
  // A single part means that nothing was kept, although there is a digit in every four characters.
  expect(partsInOrder(text)).toEqual([text]);
});

// An arrow turns when the step it shows is read from the right, even with Wi-Fi 5G or NaOH beside
// it. It stays between two formulas, between two figures as in 5 → 10, and where the arrow itself
// is the subject, as the name of a key. `as const` keeps the directions as literals, which the
// parameter's type asks for.
test.each([
  ["rtl", "حمض + قاعدة → ملح، 2H₂ + O₂ → 2H₂O", "حمض + قاعدة ← ملح، 2H₂ + O₂ → 2H₂O"],
  ["rtl", "الإعدادات → Wi-Fi 5G → إضافة، Windows 10 → 11", "الإعدادات ← Wi-Fi 5G ← إضافة، Windows 10 → 11"],
  ["rtl", "حمض + NaOH → NaCl + H₂O، Settings → الشبكة", "حمض + NaOH ← NaCl + H₂O، Settings ← الشبكة"],
  ["rtl", "ارتفع من 5 → 10 دنانير", "ارتفع من 5 → 10 دنانير"],
  ["rtl", "المفتاح ← للرجوع، و→ للتقدم", "المفتاح ← للرجوع، و→ للتقدم"],
  ["ltr", "The plural: كتاب → كتب → books", "The plural: كتاب ← كتب → books"],
] as const)("in a line in %s, the arrows of %j point to what follows", (direction, line, expected) => {
  // The line is cut after nine characters, in the first row within a word and before its arrow. An
  // arrow must be judged by the whole line, even if the words that decide stand in another text.
  expect(withArrowsTurned([line.slice(0, 9), line.slice(9)], direction).join("")).toBe(expected);
});

// The left mark makes the digits count as L in levelsOf. Without a right mark before WhatsApp, the
// " / " would then stand between two L and join both numbers into one run from the left, with the
// first number on the wrong side. The mark has to come although the two are separate texts.
test("what follows a number begins anew from the right, also in another text of its line", () => {
  const line = ["هاتف ", "06-5551234", " / ", "WhatsApp 079-5554321"];
  expect(withSignsInParts(partsOfLineInOrder(line)).map((parts) => parts.join(""))).toEqual([
    ...["هاتف ", "\u200e06-5551234", " / ", "\u200fWhatsApp 079-5554321"],
  ]);
});

// Each inner list joins to the text it came from, so an empty text gives one empty part and a text
// that begins with a kept stretch has an empty part before it. The expression runs on through -19
// and C until the Arabic word ends it, which is why the last 5 is not kept.
test("an expression goes on in the next text of its line, as with a raised power", () => {
  expect(partsOfLineInOrder(["شحنة 1.6×10", "-19", " C أو ", "", "5"])).toEqual([
    ["شحنة ", "1.6×10"],
    ["", "-19"],
    ["", " C", " أو "],
    [""],
    ["5"],
  ]);
});

// Here nothing is known of the texts around, so the text alone decides. Neither the first letter
// nor the mere presence of Arabic settles it: a path with an Arabic file name runs from the left,
// and a line that starts with Excel or WhatsApp may run from the right.
test.each([
  ["三封促销邮件（Travel Deals、عروض السوق、每日特惠）和 فاطمة العلي 的对账记录。", "ltr"],
  ["خالد المنصوري 询问四十盏台灯的价格，希望今天答复。", "ltr"],
  ["رسالة من 王芳 عن موعد التسليم", "rtl"],
  ["Please print this on them: «يُحفظ بين 2–8 °C ولا يُجمَّد أبدًا مهما كان السبب في ذلك». Thanks.", "ltr"],
  ["WhatsApp: «نلتقي يوم الأحد أمام المدرسة»", "rtl"],
  ["شغّل npm install typescript vitest", "rtl"],
  ["/home/rami/Desktop/مصاريف نثرية لشهر ديسمبر.xlsx", "ltr"],
  ["Speisekarte / قائمة الطعام\nLamm mit Reis / لحم ضأن مع الأرز\nInhaber: Samir Aziz (سمير عزيز)", "ltr"],
  [
    "Excel جاهز، وهذه المقارنة بين النسختين:\n\nThe total price is the same in both of them, as are the dates.",
    "rtl",
  ],
])("%j runs from its side, whatever names it holds", (text, direction) => {
  expect(directionOf(text)).toBe(direction);
});

test.each([
  ["Omar Haddad (عمر حداد)", "ltr"],
  ["Laila Mahmoud Abdulrahman Al-Qasem (ليلى محمود عبد الرحمن القاسم)", "ltr"],
  ["Gewährleistungsfrist / مدة ضمان العيوب", "ltr"],
  ["عمر حداد signs the contract on behalf of the buyer", "ltr"],
  ["حارس المبنى = caretaker; عامل الصيانة would be the technician.", "ltr"],
  ["مخبز كريم: 168,08 €\nبقالة النور 155,85 €, مطعم الشام 340,00 €\nRechnung R-12", "ltr"],
  ["ثبّت Microsoft Visual Studio Code", "rtl"],
  ["لخّص ملف report-2027.pdf", "rtl"],
  ["مدة ضمان العيوب (Gewährleistung) 24 شهرًا", "rtl"],
  ["Excel يفتح الملف بعد تحويله إلى الصيغة الجديدة", "rtl"],
])("among German lines %j runs from its side, and from the right among Arabic ones", (line, direction) => {
  // The column holds only the answer among lines from the left. Among Arabic lines each of these
  // rows must give "rtl", even those that are mostly German. Rows that stay "ltr" there have their
  // own test further down.
  expect([directionWithin("ltr", line), directionWithin("rtl", line)]).toEqual([direction, "rtl"]);
});

// Arabic customers beside German words or amounts leave the text running from the left. An Arabic
// sentence, or an Arabic unit as in "200.00 درهم", turns it even after German texts.
test.each([
  ["مخبز كريم zahlte 200,00 € am 12.12., مؤسسة الفرات للتجارة 1.500,00 € am 07.12.", "ltr"],
  ["مؤسسة الفرات للتجارة 1.500,00 €, مخبز كريم 200,00 €", "ltr"],
  ["Noch offen: مخبز كريم 168,08 €, بقالة النور 155,85 €, مؤسسة الفرات للتجارة 2.202,20 €", "ltr"],
  ["مخبز كريم zahlte 200,00 €, مؤسسة الفرات للتجارة 1.500,00 €.", "ltr"],
  ["تم دفع 200,00 € عبر paypal إلى حساب الشركة في البنك", "rtl"],
  ["مؤسسة الفرات للتجارة 2.202,20 €, Frist 11.01.", "ltr"],
  ["مؤسسة الفرات للتجارة 1.500,00 €, بقالة النور 95,00 € und مخبز كريم 12,00 €", "ltr"],
  ["مخبز كريم\nhat noch nichts gezahlt.", "ltr"],
  ["دفع مخبز كريم 200,00 €، ومؤسسة الفرات للتجارة 1500 €", "rtl"],
  ["200.00 درهم من 2,400.00", "rtl"],
  ["2,920.00 درهم قبل 15/01/2027", "rtl"],
  ["رصيدكم المفتوح لدينا 155,85 € حتى 31.12.2026. نرجو التأكيد حتى 15.01.2027.", "rtl"],
  ["السيد كريم المحترم،\nنشكركم على طلبكم ونؤكد لكم موعد التسليم.\nSabine Kremer, Buchhaltung", "rtl"],
])("after German texts %j runs from its side, however many Arabic customers it names", (text, direction) => {
  // The second argument is the direction of what came before. It weighs in doubtful cases but must
  // not override a text that is clearly Arabic.
  expect(directionOf(text, "ltr")).toBe(direction);
});

// Two German messages outweigh one Arabic request, though a customer's name stands between them in
// Arabic.
test("a conversation runs as most of its messages do, whatever names and paths are sent between them", () => {
  const german = [
    "wer hat schon gezahlt?",
    "مخبز كريم",
    "اكتب رسالة قصيرة إلى مخبز كريم من فضلك",
    "weiter bitte",
  ];
  expect(directionOfMost(german)).toBe("ltr");
  expect(directionOfMost(["لخّص هذه الملفات كلها في صفحة واحدة", "/home/ada/My New Work"])).toBe("rtl");
  // A bare name and a path give no direction at all. The result is then undefined and not a
  // default, so a caller has to bring its own.
  expect(directionOfMost(["مخبز كريم", "/home/ada/My New Work"])).toBeUndefined();
});

test("a letter runs from the side of its sentences, whatever its address and its customers", () => {
  const customers = "مؤسسة الفرات للتجارة 1.500,00 €, مخبز كريم 200,00 €";
  // Arabic stands first and last here, and the customers' line has more of it than the German
  // sentence has words. The sentence still decides.
  expect(directionOfLines(`مخبز كريم\nKöln\n\nOffen sind noch diese Rechnungen:\n${customers}`)).toBe("ltr");
  expect(directionOfLines("Sabine Kremer\nKöln\n\nنشكركم على طلبكم ونؤكد لكم موعد التسليم.")).toBe("rtl");
  // Formulas and quantities are written in Latin letters everywhere.
  expect(directionOfLines("C = n/V = 0.1 mol/L\n\nاحسب الكتلة")).toBe("rtl");
  // Formulas, a quantity and LaTeX commands are full of Latin letters, yet the short Arabic
  // heading is the only thing that counts.
  expect(
    directionOfLines("تفاعل الاحتراق\n\nH₂ + O₂ → H₂O\n\n$$\\frac{m}{s} \\times \\text{mol}$$\n\n5 kg"),
  ).toBe("rtl");
});

// The counterpart to the rows that turn among Arabic lines. A German sentence or address keeps its
// side, while an Arabic address with only its town in Latin letters does not.
test.each([
  ["Rania Saleh (رانيا صالح) kocht am Mittwoch.", "ltr"],
  ["مؤسسة الفرات للتجارة\nNeusser Str. 5\n50670 Köln", "ltr"],
  ["السيد كريم المحترم\nشارع الملك فيصل 12\n11118 Amman", "rtl"],
])("among Arabic lines %j keeps its order where most of it is German", (text, direction) => {
  expect(directionWithin("rtl", text)).toBe(direction);
});

// Brackets count only if they repeat in Latin letters what stands before them. A time in brackets
// does not, nor does a name at the end of an Arabic sentence.
test.each([
  ["سماعي بيات (Samai Bayat)", "ltr"],
  ["وصلت الدفعة من السيد كريم (Karim Aziz)", "rtl"],
  ["الموعد القادم (10:30)", "rtl"],
])("in an English table %j runs from its side only with its meaning behind it", (text, direction) => {
  expect(directionWithin("ltr", text)).toBe(direction);
});

// The number and the empty cell have no letters to count. In the second column two Arabic cells
// outweigh USB, against the direction that is passed in.
test("one Arabic name does not turn its column, and one English word stays in an Arabic column", () => {
  expect(directionOfColumn("ltr", ["عمر حداد", "Anna Schmidt", "12", "", "Ben Roth"])).toBe("ltr");
  expect(directionOfColumn("ltr", ["USB", "لوحة مفاتيح", "شاشة"])).toBe("rtl");
});

// A left mark makes the digits behind it count as L. Where the Arabic phrase goes on behind the
// number, a right mark comes instead, since a left one would cut the phrase in two. The digits
// then stay E in levelsOf, and the blank becomes one that doesn't break, because only that kind
// joins E to E. Arabic digits stay D even behind a mark, so each dash between them needs one on
// both sides.
test.each([
  [
    ["Telefon / الهاتف:", " 0341 555-0177"],
    ["Telefon / الهاتف:", " \u200e0341 555-0177"],
  ],
  [
    ["Öffnung / الدوام: 9-17 Uhr, Tel. 0341 555-0177"],
    ["Öffnung / الدوام: \u200e9-17 Uhr, Tel. 0341 555-0177"],
  ],
  [
    ["Rufen Sie an / اتصل على 0341 555-0177 قبل الموعد"],
    ["Rufen Sie an / اتصل على \u200f0341\u00a0555-0177 قبل الموعد"],
  ],
  [["Raum 2027-014 / غرفة 12"], ["Raum 2027-014 / غرفة 12"]],
  [
    ["Telefon / الهاتف: ٠٦-٥٣٤٢٢١٠, Klasse ٣-٢"],
    ["Telefon / الهاتف: \u200e٠٦\u200e-\u200e٥٣٤٢٢١٠\u200e, Klasse \u200e٣\u200e-\u200e٢"],
  ],
  [
    ["Offen: ", "بقالة النور", " 95,00 €, مطعم الشام 340 und חשבונית 2026-045 מאפיית כרמל 12"],
    [
      "Offen: ",
      "بقالة النور",
      " \u200e95,00 €, مطعم الشام \u200e340 und חשבונית \u200e2026-045 מאפיית כרמל \u200e12",
    ],
  ],
  [["Khalid: المدفوع 2,000.00 من 7,499.50"], ["Khalid: المدفوع 2,000.00 من 7,499.50"]],
  [
    ["Khalid: القسط 1,739.00 بدلاً من 1,850.00, هاتف 12 أو 0341 555-0177"],
    ["Khalid: القسط 1,739.00 بدلاً من 1,850.00, هاتف 12 أو \u200f0341\u00a0555-0177"],
  ],
])("in a line from the left, only a number that Arabic words would turn gets a sign: %j", (texts, marked) => {
  expect(withNumbersInPlace(texts)).toEqual(marked);
  // Marked texts come back unchanged. Texts may pass through here more than once, and signs must
  // not pile up.
  expect(withNumbersInPlace(marked)).toEqual(marked);
});

// Behind an Arabic letter digits count as D, and a dash does not join D to D, so فاتورة 2027-003
// turns while 2027-003 فاتورة does not. Dates are expected as false although their dashes turn
// them too: 2026-12-28 then reads 28-12-2026, which is the same day.
test.each([
  [
    true,
    [
      "شحنة 1.6×10⁻¹⁹ C",
      "حرارة -5",
      "فاتورة 2027-003",
      "0341 555-0177 هاتف",
      "Rabatt / خصم 25 %",
      "Schürze / مئزر 36-38",
      "مقاس 36-38",
      "أقل من 25 °C",
      "35 x 9 = 315 دينارًا",
      "٣-٢",
      "٠٧٩ ٥٥٥ ٠١٤٣ هاتف",
      "Telefon / هاتف ٠٦-٥٣٤٢٢١٠",
    ],
  ],
  [
    false,
    [
      "سعة 5-10 GB",
      "الناتج x = 2",
      "20 – 1.50 = 18.50 دينار",
      "\u200f\u200e35 x 9 = \u200f\u200e315 دينارًا",
      "2027-003 فاتورة",
      "س2) اقسم: 36 ÷ 4 = ......",
      "فاتورة \u200e2027-003",
      "خصم 25 %",
      "الموعد 2026-12-28",
      "Datum / التاريخ 29.12.2026",
      "يوم ٢٨-١٢-٢٠٢٦ أو ٢٩/١٢/٢٠٢٦",
      "الصف \u200e٣\u200e-\u200e٢",
    ],
  ],
])("whether a reader sees a number turned is %j for %j", (isTurned, texts) => {
  // The filter leaves the texts that are judged wrongly, so a failure names them instead of giving
  // a bare boolean.
  expect(texts.filter((text) => turnsNumbers(text) !== isTurned)).toEqual([]);
});

/**
 * Pairs in which one order is certain, so nothing may be reported as unclear. 055-882-4471 wins
 * because only this order is a telephone number, with its area apart. 12 500 wins as thousands,
 * 2026-2027 as a range of years that rises, and 07:30-13:15 as hours that rise from 7.30 to 13.15.
 * The second half must come back exactly as typed.
 */
const OF_ONE_ORDER: readonly (readonly [typed: string, read: string])[] = [
  // Typed the other way round, so that they look right.
  ["المنسقة: 4471-882-055، تحويلة 204", "المنسقة: 055-882-4471، تحويلة 204"],
  ["جوال 4567 123 55 966+ أو 966551234567+", "جوال +966 55 123 4567 أو +966551234567"],
  ["هاتف 4567 456 (011)", "هاتف (011) 456 4567"],
  ["9920 331 050", "050 331 9920"],
  ...[
    // As they are spoken, while the page shows them turned.
    ...["هاتف 055-882-4471", "جوال +966 55 123 4567", "السعر 12 500", "العام 2026-2027", "من 07:30-13:15"],
    // From the right, or in order by themselves.
    ...["درجات زيد 78 80 65 223", "ذكور - إناث - المجموع: 9 - 8 - 17", "يوم 28-12-2026"],
    ...["رقم \u200e11-2027", "WhatsApp 4471-882-055", "غرفة 12 في 25/3/2026 الساعة 7:30"],
    "التتبع https://shop.test/طلب/118-2026",
    ...["احسب: 45-12 = ......", "الناتج: (9-5) × 2"],
  ].map((line) => [line, line] as const),
];

// The last column holds the order that was chosen and then the other one. 3-2 is seen as 2-3,
// which rises and is chosen, but without hours or years a rise is no proof. 0455 124 800 is the
// only order that fits a telephone number, yet its first group is too long for an area, so 800 124
// 0455 stays possible.
test.each<readonly [string, string, readonly string[]]>([
  ...OF_ONE_ORDER.map(([typed, read]) => [typed, read, []] as const),
  ["المبنى 3-2", "المبنى 2-3", ["2-3", "3-2"]],
  ["الصف 3-2 15 طالبًا", "الصف 2-3 15 طالبًا", ["2-3", "3-2"]],
  // An account and a free number end as telephone numbers begin.
  ["حساب 0405 0203 0101 608", "حساب 608 0101 0203 0405", ["608 0101 0203 0405", "0405 0203 0101 608"]],
  ["الموحد 920 00 0033", "الموحد 0033 00 920", ["0033 00 920", "920 00 0033"]],
  ["المجاني 0455 124 800", "المجاني 0455 124 800", ["0455 124 800", "800 124 0455"]],
  ["الأعمار 5-10", "الأعمار 5-10", ["5-10", "10-5"]],
  ["فاتورة 2027-00145", "فاتورة 2027-00145", ["2027-00145", "00145-2027"]],
  ["عمان 9912 3456", "عمان 3456 9912", ["3456 9912", "9912 3456"]],
])("%j is read as %j by those who see it on a page from the right", (typed, read, unclear) => {
  const found = new Map<string, string>();
  // The map is filled as a side effect of the reading, so both are compared in one go. Flattening
  // puts each chosen order before its alternative.
  expect([withNumbersAsRead(typed, "rtl", found), [...found].flat()]).toEqual([read, unclear]);
});

// The expression for rows may begin only at the first of these 200,000 digits. Tried from each of
// them, the work would grow with the square of the length. With no row found, the line comes back
// before any order is worked out.
test("a page full of digits is read as fast as any text", () => {
  const text = `باي ${"31415926".repeat(25_000)}`;
  expect(withNumbersAsRead(text, "rtl", new Map())).toBe(text);
});

test("an order in an Arabic letter runs from the right as its sentences do, and each amount stands beside its unit", () => {
  const letter = [
    "نرجو توريد الأصناف التالية قبل نهاية الأسبوع، الطلب 2026-031، 15 صنفًا:",
    "panadol 500mg: 50 علبة",
    "- Nexium 40mg (28 كبسولة): ٢٠ علبة",
    "cp الطلب.docx backup/",
  ];
  // The right mark at the start of a line makes it run from the right although its first letter is
  // Latin. The one before 15 ends the effect of the left mark before 2026-031, which would
  // otherwise take 15 along. The ٢٠ needs none, as a Latin word before it does not draw Arabic
  // digits to its side. The shell command must stay as typed, or it could not be copied and run.
  expect(withOrderSigns(letter.join("\n")).split("\n")).toEqual([
    "نرجو توريد الأصناف التالية قبل نهاية الأسبوع، الطلب \u200e2026-031، \u200f15 صنفًا:",
    "\u200fpanadol 500mg: \u200f\u200e50 علبة",
    "\u200f- Nexium 40mg (28 كبسولة): ٢٠ علبة",
    letter[3],
  ]);
});

test("a text for other programs has signs where they would turn it, none in an address, and can be quoted", () => {
  const letter = [
    "رقم الهوية: 784-1971-1305700-2، بطاقة 4567 1234 9876 5434",
    "MOT-2026-118 مركبة",
    "050 123 4567",
    "48213377",
    "784-1971-1305700-2",
    "+968 9912 3456",
    "02/01/2027 - 16:30",
    "هاتف +٩٦٢ ٧٩ ٥٥٥ ٤٣٢١ أو ٠٦ - ٥٣٤٢٢١٠، الصف ٣-٢ يوم ٦/١/٢٠٢٧",
    "الرابط https://pay.test/?id=2026-031 أو pay.test/12-2026/778",
    "Please pay by 15 January 2027.",
  ];
  const signed = withOrderSigns(letter.join("\n"));
  expect(signed.split("\n")).toEqual([
    "رقم الهوية: \u200e784-1971-1305700-2، بطاقة \u200e4567 1234 9876 5434",
    "\u200fMOT-2026-118 مركبة",
    // Whoever copies a number gets nothing that a form refuses.
    "050\u00a0123\u00a04567",
    ...letter.slice(3, 5),
    "+968\u00a09912\u00a03456",
    letter[6],
    // Arabic digits turn what stands beside them, but for "/" and a blank that doesn't break.
    "هاتف \u200e+\u200e٩٦٢\u00a0٧٩\u00a0٥٥٥\u00a0٤٣٢١ أو \u200e٠٦\u200e - \u200e٥٣٤٢٢١٠، الصف \u200e٣\u200e-\u200e٢ يوم ٦/١/٢٠٢٧",
    ...letter.slice(8),
  ]);
  // Two rules in one line: taking the signs out gives back the typed letter, plain blanks
  // included, and signing it again adds nothing.
  expect([withoutOrderSigns(signed), withOrderSigns(signed)]).toEqual([letter.join("\n"), signed]);
  // An Arabic sentence quoted in an English line is wrapped so that it runs from the right by
  // itself, and a left mark behind it gives the line its side back. The quoted name has no number
  // in it and gets no signs, and neither does 2,500 among English words.
  const order = "Print “يُحفظ بين 2–8 °C أو < 5 °C” on 2,500 labels, for “عمر حداد” too.";
  const quoted =
    "Print “\u202bيُحفظ بين \u200e2–8 °C أو \u200e<\u202f5 °C\u202c\u200e” on 2,500 labels, for “عمر حداد” too.";
  // The quoted form is the result of signing, is stable when signed again, and leads back to the
  // plain order.
  expect([withOrderSigns(order), withOrderSigns(quoted), withoutOrderSigns(quoted)]).toEqual([
    ...[quoted, quoted, order],
  ]);
  const english =
    "The office writes:\n050 123 4567\nKhalid: المدفوع 2,000 من 7,500\nSalem: القسط 1,739 بدلاً من 1,850";
  // In an English text the Arabic amounts stay bare as well: 2,000 من 7,500 gets no marks.
  expect(withOrderSigns(english)).toBe(english);
  // A mark that is already there is neither doubled nor removed, and the blanks of the number stay
  // plain.
  expect(withOrderSigns("Call 050 123 4567\u200e")).toBe("Call 050 123 4567\u200e");
});
