/**
 * Makes the chart library's theme from the page's tone. The root element's data-theme gives the
 * tone, which picks one entry from each of the two colour tables, and chartTheme spreads those
 * colours over the parts of a chart. The font is read from the body at the time of the call, so a
 * theme is a snapshot and must be made anew when the page changes.
 */
export const PALETTES = {
  light: ["#1f6f5c", "#c98a2b", "#5b7fb8", "#b3573f", "#7f9a45", "#8a6aa8", "#4796a5", "#98948a"],
  dark: ["#4fae93", "#e0a44a", "#86a8dc", "#e08a70", "#a9c473", "#b99ad3", "#7fc4d0", "#a3a197"],
};

export const COLOURS = {
  light: { text: "#23241f", note: "#56574f", line: "#cfccc3", grid: "#e3e1da", raised: "#ffffff" },
  dark: { text: "#e9e8e2", note: "#b0b0a7", line: "#454640", grid: "#30312d", raised: "#262724" },
};

export type ChartTone = keyof typeof PALETTES;

/**
 * A missing or unknown theme counts as light.
 */
export const currentTone = (): ChartTone =>
  document.documentElement.dataset.theme === "dark" ? "dark" : "light";

/** The page's look for the chart library, which draws and so cannot read the page's styles. */
export function chartTheme(tone: ChartTone): object {
  const { text, note, line, grid, raised } = COLOURS[tone];
  const { fontFamily } = getComputedStyle(document.body);
  // Shared by the four kinds of axis. A spread is shallow, so where one names `splitLine` or
  // `axisLine` again, that replaces the whole entry, colour included.
  const axis = {
    axisLine: { lineStyle: { color: line } },
    axisTick: { lineStyle: { color: line } },
    axisLabel: { color: note },
    nameTextStyle: { color: note },
    splitLine: { lineStyle: { color: grid } },
  };
  return {
    color: PALETTES[tone],
    backgroundColor: "transparent",
    textStyle: { fontFamily, color: text },
    title: { textStyle: { color: text, fontSize: 15, fontWeight: 600 }, subtextStyle: { color: note } },
    legend: { textStyle: { color: note }, pageTextStyle: { color: note } },
    tooltip: {
      backgroundColor: raised,
      borderColor: line,
      textStyle: { fontFamily, color: text, fontSize: 13 },
    },
    categoryAxis: { ...axis, splitLine: { show: false } },
    valueAxis: { ...axis, axisLine: { show: false }, axisTick: { show: false } },
    timeAxis: axis,
    logAxis: axis,
    bar: { barMaxWidth: 48, itemStyle: { borderRadius: [3, 3, 0, 0] } },
    line: { symbolSize: 6, lineStyle: { width: 2 } },
    pie: { label: { color: note }, itemStyle: { borderColor: raised, borderWidth: 2 } },
  };
}
