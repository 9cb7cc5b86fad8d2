import "./styles/data.css";

export { renderDataChartBlock } from "./chart.ts";
export { isDataChartBlock } from "./chart-option.ts";
export { renderDataTableBlock } from "./table.ts";
