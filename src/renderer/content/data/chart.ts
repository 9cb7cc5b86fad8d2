import type { EChartsType } from "echarts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { el, t } from "../../base/index.ts";
import { setDisposal } from "../disposal.ts";
import { createCanvas } from "./chart-canvas.ts";
import {
  directionOfChart,
  normalizeChartOption,
  withArabicFromRight,
  withFiguresIn,
  withoutMarkup,
} from "./chart-option.ts";
import { type ChartTone, chartTheme, currentTone } from "./chart-theme.ts";
import { watchShownSize } from "./when-shown.ts";

/** Drawn so from the start: else the library would draw the chart once more, on a canvas that stands nowhere. */
const SAVED_PIXEL_RATIO = 2;

type ChartLibrary = typeof import("echarts");

let library: Promise<ChartLibrary> | null = null;

/** One that could not be loaded is not asked for again. */
function loadChartLibrary(): Promise<ChartLibrary> {
  library ??= import("echarts").then((charts) => {
    charts.setPlatformAPI({ createCanvas });
    return charts;
  });
  return library;
}

/** Shows a chart. It is drawn once it has a place on the page. */
export function renderDataChartBlock(block: LooseRecord): HTMLElement {
  const heading = textOf(block.title) || "Chart";
  const section = el("section", "assistant-renderer-block assistant-renderer-chart");
  const header = el("header", "assistant-renderer-chart-header");
  const actions = el("div", "assistant-renderer-chart-actions");
  const area = el("div", "assistant-renderer-chart-area", {
    role: "img",
    "aria-label": heading,
    textContent: "Rendering chart...",
  });
  header.append(el("h3", "assistant-renderer-chart-title", { textContent: heading }), actions);
  section.append(header, area);

  let chart: EChartsType | null = null;
  let isDisposed = false;
  let isAsked = false;
  const draw = async () => {
    try {
      const charts = await loadChartLibrary();
      if (isDisposed) return;
      // The heading says the title already; only a saved picture needs one of its own.
      const option = optionOf({ ...block, title: "" });
      area.replaceChildren();
      chart = createChart(charts, area, option, currentTone());
      actions.append(createSaveButton(() => savePicture(charts, block, area)));
    } catch (error) {
      console.warn("[chart-renderer] the chart could not be drawn:", error);
      chart?.dispose();
      chart = null;
      area.classList.add("is-failed");
      area.removeAttribute("role");
      area.textContent = JSON.stringify(block.spec ?? block.data ?? block, null, 2);
    }
  };
  const endWatch = watchShownSize(area, () => {
    chart?.resize();
    if (!isAsked) void draw();
    isAsked = true;
  });
  const themes = new MutationObserver(() => chart?.setTheme(chartTheme(currentTone())));
  themes.observe(document.documentElement, { attributeFilter: ["data-theme"] });
  setDisposal(section, () => {
    isDisposed = true;
    endWatch();
    themes.disconnect();
    chart?.dispose();
  });
  return section;
}

const optionOf = (block: LooseRecord): LooseRecord =>
  withArabicFromRight(withFiguresIn(block.language, withoutMarkup(normalizeChartOption(block))));

function createChart(
  charts: ChartLibrary,
  area: HTMLElement,
  option: LooseRecord,
  tone: ChartTone,
  size?: { width: number; height: number; devicePixelRatio: number },
): EChartsType {
  area.dir = directionOfChart(option);
  const chart = charts.init(area, chartTheme(tone), { renderer: "canvas", ...size });
  const isStill = size !== undefined || matchMedia("(prefers-reduced-motion: reduce)").matches;
  chart.setOption(isStill ? { ...option, animation: false } : option);
  return chart;
}

function createSaveButton(save: () => void): HTMLElement {
  const label = t("renderer.savePicture");
  return el("button", "btn", {
    type: "button",
    title: label,
    "aria-label": label,
    textContent: "PNG",
    onClick: save,
  });
}

/** A picture is looked at on paper and in other documents, so it is light whatever the page's theme. */
function savePicture(
  charts: ChartLibrary,
  block: LooseRecord,
  { clientWidth, clientHeight }: HTMLElement,
): void {
  const size = { width: clientWidth, height: clientHeight, devicePixelRatio: SAVED_PIXEL_RATIO };
  const option = optionOf(block);
  const picture = createChart(charts, el("div"), option, "light", size);
  try {
    const href = picture.getDataURL({ type: "png", pixelRatio: SAVED_PIXEL_RATIO, backgroundColor: "#fff" });
    const name = textOf(block.fileName) || textOf(block.title) || "chart";
    el("a", "", { href, download: `${name}.png` }).click();
  } catch (error) {
    console.warn("[chart-renderer] the picture could not be saved:", error);
  } finally {
    picture.dispose();
  }
}
