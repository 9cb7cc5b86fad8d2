import "./styles/data.css";

export { renderDataChartBlock } from "./chart.ts";
export { isDataChartBlock, normalizeChartOption } from "./chart-option.ts";
export { renderDataTableBlock } from "./table.ts";
