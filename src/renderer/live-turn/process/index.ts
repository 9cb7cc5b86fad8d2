import "./styles/process.css";
import "./texts/index.ts";

export { renderTodoItems } from "./entries/todo.ts";
export { renderProcess } from "./renderer.ts";
export { patchLiveToolClocks } from "./tool-clocks.ts";
