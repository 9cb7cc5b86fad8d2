/*
 * Builds the frame of a chart at once with a waiting text, draws into it later and saves it as a
 * PNG on request. The first call from watchShownSize loads the library and draws; later calls only
 * fit the chart to its size. Page and picture both take their option from optionOf. The callbacks
 * of a block share `chart`, `isAsked` and `isDisposed`, since loading may end after the block is
 * gone.
 */
import type { EChartsType } from "echarts";
import { directionOf } from "../../../shared/text-direction/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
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
import { type ChartTone, COLOURS, chartTheme, currentTone } from "./chart-theme.ts";
import { watchShownSize } from "./when-shown.ts";

/** Drawn so from the start: else the library would draw the chart once more, on a canvas that stands nowhere. */
const SAVED_PIXEL_RATIO = 2;

type ChartLibrary = typeof import("echarts");

let library: Promise<ChartLibrary> | null = null;

/** One that could not be loaded is not asked for again. */
function loadChartLibrary(): Promise<ChartLibrary> {
  // Charts that ask during loading share this promise. The canvas maker is set before it resolves,
  // so no chart begins on a canvas without the text order of createCanvas.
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
      // The block may have been disposed during loading, and nothing would dispose a chart made
      // after that.
      if (isDisposed) return;
      const option = optionOf(block);
      area.replaceChildren();
      chart = createChart(charts, area, option, currentTone());
      actions.append(createSaveButton(() => savePicture(charts, block, area)));
    } catch (error) {
      console.warn("[chart-renderer] the chart could not be drawn:", error);
      chart?.dispose();
      chart = null;
      area.classList.add("is-failed");
      // An image is read out by its label alone, but now the text inside is the content.
      area.removeAttribute("role");
      area.textContent = JSON.stringify(block.spec ?? block.data ?? block, null, 2);
    }
  };
  const endWatch = watchShownSize(area, () => {
    // At the first call there is no chart yet, so only the drawing starts. `isAsked` stays set
    // after a failure, so a later change of size doesn't try again.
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

/**
 * normalizeChartOption may return the block's own object; withoutMarkup builds a new one, and the
 * later steps add to copies.
 */
const optionOf = (block: LooseRecord): LooseRecord =>
  withArabicFromRight(withFiguresIn(block.language, withoutMarkup(normalizeChartOption(block))));

function createChart(
  charts: ChartLibrary,
  area: HTMLElement,
  option: LooseRecord,
  tone: ChartTone,
  size?: { width: number; height: number; devicePixelRatio: number },
): EChartsType {
  // Every text drawn looks up the nearest `dir`, so it has to be set before the chart draws.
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

/** In pixels, as the heading in the page. */
const [TITLE_SIZE, TITLE_HEIGHT, TITLE_MARGIN] = [15, 40, 16];

/** The heading stays in the page, and often it alone says what the figures are, and in which unit. */
function withTitle(chart: HTMLCanvasElement, title: string): HTMLCanvasElement {
  const canvas = createCanvas();
  const context = canvas.getContext("2d");
  if (!context || !title) return chart;
  const width = chart.width / SAVED_PIXEL_RATIO;
  canvas.dir = directionOf(title);
  // Setting a canvas's size clears it and resets its context, so this precedes all drawing. A
  // chart of 1200 by 800 pixels gets a canvas of 1200 by 880.
  Object.assign(canvas, { width: chart.width, height: chart.height + TITLE_HEIGHT * SAVED_PIXEL_RATIO });
  context.fillStyle = "#fff";
  context.fillRect(0, 0, canvas.width, canvas.height);
  // Drawn before the scaling, since the chart is already in device pixels and would come out twice
  // as large.
  context.drawImage(chart, 0, TITLE_HEIGHT * SAVED_PIXEL_RATIO);
  context.scale(SAVED_PIXEL_RATIO, SAVED_PIXEL_RATIO);
  const setSize = (size: number) => {
    context.font = `600 ${size}px ${getComputedStyle(document.body).fontFamily}`;
  };
  setSize(TITLE_SIZE);
  // A long one stands there whole, in smaller letters.
  const room = width - 2 * TITLE_MARGIN;
  // Measured at full size first: at a width of 600 the room is 568, so a title 710 wide shrinks
  // from 15 to 12 pixels.
  setSize(TITLE_SIZE * Math.min(1, room / context.measureText(title).width));
  const isFromRight = canvas.dir === "rtl";
  context.fillStyle = COLOURS.light.text;
  context.textBaseline = "middle";
  context.textAlign = isFromRight ? "right" : "left";
  context.fillText(title, isFromRight ? width - TITLE_MARGIN : TITLE_MARGIN, TITLE_HEIGHT / 2);
  return canvas;
}

/** A picture is looked at on paper and in other documents, so it is light whatever the page's theme. */
function savePicture(
  charts: ChartLibrary,
  block: LooseRecord,
  { clientWidth, clientHeight }: HTMLElement,
): void {
  const size = { width: clientWidth, height: clientHeight, devicePixelRatio: SAVED_PIXEL_RATIO };
  const option = optionOf(block);
  // A second chart on an element outside the page leaves the visible one untouched; the given size
  // stands in for a layout.
  const picture = createChart(charts, el("div"), option, "light", size);
  try {
    const drawn = picture.renderToCanvas({ pixelRatio: SAVED_PIXEL_RATIO, backgroundColor: "#fff" });
    const title = textOf(block.title);
    const hasOwnTitle = textOf(fieldsOf(option.title).text) !== "";
    const href = withTitle(drawn, hasOwnTitle ? "" : title).toDataURL("image/png");
    const name = textOf(block.fileName) || title || "chart";
    el("a", "", { href, download: `${name}.png` }).click();
  } catch (error) {
    console.warn("[chart-renderer] the picture could not be saved:", error);
  } finally {
    picture.dispose();
  }
}
