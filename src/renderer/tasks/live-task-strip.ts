import chevron from "lucide-static/icons/chevron-down.svg?raw";
import { el, icon, pageElement, t } from "../base/index.ts";
import {
  isTodoTool,
  type LiveTurn,
  parseTodoEntries,
  renderTodoItems,
  type TodoItem,
} from "../live-turn/index.ts";

type PlannedTurn = Pick<LiveTurn, "final" | "tools" | "taskRun">;

/** The agent's plan above the composer, while its turn runs. Answers the function that draws it for a turn. */
export function initLiveTaskStrip(): (turn: PlannedTurn | null) => void {
  const strip = pageElement("liveTaskStrip", HTMLElement);
  const summary = el("span", "live-task-strip-summary");
  const list = el("ol", "live-task-strip-items", { id: "liveTaskStripItems", tabindex: 0 });
  const header = el("button", "live-task-strip-header", {
    id: "liveTaskStripHeader",
    type: "button",
    "aria-controls": list.id,
    "aria-expanded": true,
    onClick: () => header.setAttribute("aria-expanded", String(!strip.classList.toggle("is-collapsed"))),
  });
  header.append(icon(chevron), summary);
  list.setAttribute("aria-labelledby", header.id);
  strip.className = "live-task-strip";
  strip.replaceChildren(header, list);

  let drawn = "";
  return (turn) => {
    const model = buildLiveTaskStripModel(turn);
    // This runs for every frame of an answer.
    const signature = JSON.stringify(model);
    if (signature === drawn) return;
    drawn = signature;
    strip.hidden = model === null;
    if (!model) return;
    // Apart from the sentence, so that an item in another script is cut at its own end.
    summary.replaceChildren(
      el("span", "", { textContent: model.summary }),
      el("bdi", "", { textContent: model.current }),
    );
    renderTodoItems(list, model.items);
    const row = list.querySelector<HTMLElement>(".is-in_progress");
    if (row) list.scrollTop = row.offsetTop - list.clientHeight / 2;
  };
}

/** Null when there is no plan to show: a turn that is over has it in its article. */
function buildLiveTaskStripModel(
  turn: PlannedTurn | null,
): { summary: string; current: string; items: TodoItem[] } | null {
  if (!turn || turn.final) return null;
  const items = withActiveStep(latestTodos(turn), turn);
  if (items.length === 0) return null;
  const done = items.filter(({ status }) => status === "completed").length;
  const current = items.find(({ status }) => status === "in_progress")?.content ?? "";
  const progress = t("todo.summary", { done, total: items.length });
  return {
    items,
    current,
    summary: current ? `${progress} · ${t("task.strip.current", { item: "" })}` : progress,
  };
}

/** A call whose list has not arrived yet leaves the one before it standing. */
function latestTodos({ tools }: PlannedTurn): TodoItem[] {
  const call = [...tools.values()].findLast(
    (tool) =>
      isTodoTool(tool.name) && (Array.isArray(tool.input?.todos) || parseTodoEntries(tool).length > 0),
  );
  return call ? parseTodoEntries(call) : [];
}

/** Where the agent marks no item as under way, its task run says which one is next. */
function withActiveStep(items: TodoItem[], { taskRun }: PlannedTurn): TodoItem[] {
  // Until the list has reached it, a run has a plan of its own, whose steps are none of the items.
  if (!taskRun?.activeStep?.startsWith("todo_") || items.some(({ status }) => status === "in_progress"))
    return items;
  const active = taskRun.plan?.findIndex(({ id }) => id === taskRun.activeStep);
  return items.map((item, index) =>
    index === active && item.status === "pending" ? { ...item, status: "in_progress" } : item,
  );
}
