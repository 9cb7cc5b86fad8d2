/*
 * The Chinese calendar, whose months begin on the day of a new moon in Beijing. Of a new moon near midnight, the runtime's
 * own calendar may take the wrong day, and then has the whole month a day off.
 */

const DAY_MS = 86_400_000;
const MONTH_DAYS = 29.530588861;
/** 1 January 2000 at noon, in days since 1970. */
const NOON_OF_2000 = 10_957.5;
/** By which even time is ahead of the clocks. Since 2000 it has changed by six seconds. */
const AHEAD_DAYS = 69 / 86_400;
const BEIJING_DAYS = 8 / 24;
/** Where the runtime has a month's right name, also when it has the month a day off. */
const MID_MONTH = 14;

/** What pulls a new moon away from its mean time: days, and multiples of the angles of sun, moon and node. */
const PULLS: readonly (readonly [days: number, sun: number, moon: number, node: number])[] = [
  [-0.4072, 0, 1, 0],
  [0.17241, 1, 0, 0],
  [0.01608, 0, 2, 0],
  [0.01039, 0, 0, 2],
  [0.00739, -1, 1, 0],
  [-0.00514, 1, 1, 0],
  [0.00208, 2, 0, 0],
  [-0.00111, 0, 1, -2],
  [-0.00057, 0, 1, 2],
  [0.00056, 1, 2, 0],
  [-0.00042, 0, 3, 0],
  [0.00042, 1, 0, 2],
  [0.00038, 1, 0, -2],
  [-0.00024, -1, 2, 0],
];
/** Of the planets, with an angle at the first new moon of 2000 and its growth with each. */
const PULLS_OF_PLANETS: readonly (readonly [days: number, angle: number, growth: number])[] = [
  [0.000325, 299.77, 0.107408],
  [0.000165, 251.88, 0.016321],
  [0.000164, 251.83, 26.651886],
  [0.000126, 349.42, 36.412478],
  [0.00011, 84.66, 18.206239],
];

const sine = (degrees: number) => Math.sin((degrees * Math.PI) / 180);

/**
 * By the clocks of Beijing, in days since 1970, right to a minute. The first of 2000 has the number 0. After Meeus,
 * "Astronomical Algorithms", without the smallest terms.
 */
function newMoon(number: number): number {
  const centuries = number / 1236.85;
  const sun = 2.5534 + 29.1053567 * number;
  const moon = 201.5643 + 385.81693528 * number + 0.0107582 * centuries ** 2;
  const node = 160.7108 + 390.67050284 * number - 0.0016118 * centuries ** 2;
  const roundness = 1 - 0.002516 * centuries;
  const mean = NOON_OF_2000 + 5.09766 + MONTH_DAYS * number + 0.00015437 * centuries ** 2;
  const pulls = PULLS.map(
    ([days, suns, moons, nodes]) =>
      days * roundness ** Math.abs(suns) * sine(suns * sun + moons * moon + nodes * node),
  );
  const others = PULLS_OF_PLANETS.map(([days, angle, growth]) => days * sine(angle + growth * number));
  return [...pulls, ...others].reduce((sum, days) => sum + days, mean - AHEAD_DAYS + BEIJING_DAYS);
}

const firstDayOf = (number: number): number => Math.floor(newMoon(number));

/** That of the month in which a day lies, given in days since 1970. */
function numberOfMonth(day: number): number {
  let number = Math.floor((day - newMoon(0)) / MONTH_DAYS) + 1;
  while (firstDayOf(number) > day) number -= 1;
  return number;
}

let monthNumbers: Intl.DateTimeFormat | undefined;

/** The month in which a day lies, or one so many after it. */
export function chineseMonthOf(
  day: Date,
  later = 0,
): {
  /** 1 to 12. Null for a leap month, which has the number of the one before. */
  readonly month: number | null;
  readonly firstDay: Date;
  readonly length: number;
} {
  const number = numberOfMonth(Date.UTC(day.getFullYear(), day.getMonth(), day.getDate()) / DAY_MS) + later;
  const firstDay = firstDayOf(number);
  monthNumbers ??= new Intl.DateTimeFormat("en-u-ca-chinese", { timeZone: "UTC", month: "numeric" });
  return {
    // A leap month is "6bis".
    month: Number(monthNumbers.format((firstDay + MID_MONTH) * DAY_MS)) || null,
    firstDay: new Date(1970, 0, 1 + firstDay),
    length: firstDayOf(number + 1) - firstDay,
  };
}

interface Month {
  readonly name: string;
  /** In days since 1970. */
  readonly firstDay: number;
  /** The runtime's calendar has it a day off. */
  readonly isOff: "early" | "late" | null;
}

function monthsOf(year: number, count: number): Month[] {
  const format = new Intl.DateTimeFormat("zh-u-ca-chinese", {
    timeZone: "UTC",
    month: "long",
    day: "numeric",
  });
  const partOf = (day: number, wanted: "month" | "day") =>
    format.formatToParts(day * DAY_MS).find(({ type }) => type === wanted)?.value ?? "";
  const first = numberOfMonth(Date.UTC(year) / DAY_MS) - 1;
  return Array.from({ length: count }, (_, index) => {
    const firstDay = firstDayOf(first + index);
    const shown = partOf(firstDay, "day");
    const name = partOf(firstDay + MID_MONTH, "month");
    return { name, firstDay, isOff: shown === "1" ? null : shown === "2" ? "early" : "late" };
  });
}

const dateOf = (day: number) => new Date(day * DAY_MS).toISOString().slice(0, 10);

let told = { day: Number.NaN, text: "" };

/**
 * What a model needs for dates by the Chinese calendar, in which it would else trust the runtime: "" for a request that is not
 * in Chinese. The same all day long.
 */
export function tellChineseDays(request: string, now = new Date()): string {
  if (!/\p{sc=Han}/u.test(request)) return "";
  const year = now.getFullYear();
  const day = Date.UTC(year, now.getMonth(), now.getDate()) / DAY_MS;
  if (told.day !== day) told = { day, text: describeDays(year, day) };
  return told.text;
}

function describeDays(year: number, today: number): string {
  // From before New Year until the end of the next year.
  const months = monthsOf(year, 28);
  const current = months.findLastIndex(({ firstDay }) => firstDay <= today);
  const { name = "", firstDay = today } = months[current] ?? {};
  const festivals = months.filter(({ name }) => name === "正月").map(({ firstDay }) => dateOf(firstDay));
  const mistakes = months
    .slice(current)
    .filter(({ isOff }) => isOff)
    .map(
      ({ firstDay, isOff }) =>
        ` \`Intl\`'s Chinese calendar has the month that begins on ${dateOf(firstDay)} a day ${isOff}.`,
    );
  return `Today is 农历${name}${today - firstDay + 1}日, and 春节 is on ${festivals.slice(0, 2).join(" and ")}.${mistakes.join("")}`;
}
