import { describeSchedule, isOver, normalizeScheduleSpec } from "../../shared/calendar/index.ts";
import type { ScheduledTask, SkippedTemplate, TaskTemplate } from "../../shared/records/index.ts";
import { fieldsOf, listOf, textOf } from "../../shared/values/index.ts";
import type { ScheduledTaskManager } from "./scheduled-task-manager.ts";
import { DEFAULT_PERMISSION_MODE, promptOf, scheduleTextOf, titleOf } from "./texts.ts";

/* How tasks travel in a workspace pack: without owner, conversation and history, and paused on arrival. */

export const AUTOMATIONS_ENTRY = ".tovixspace/automations.json";
const AUTOMATION_SCHEMA_VERSION = 1;
const MAX_AUTOMATIONS_BYTES = 256 * 1024;

export type TaskPreview = TaskTemplate & { id: string; enabled: boolean };

function templateOf(value: unknown): TaskTemplate | null {
  const given = fieldsOf(value);
  const prompt = promptOf(textOf(given.prompt));
  const schedule = normalizeScheduleSpec(given.schedule);
  if (!prompt || !schedule) return null;
  const scheduleText = scheduleTextOf(textOf(given.scheduleText)) || describeSchedule(schedule);
  const title = titleOf(textOf(given.title), prompt);
  const reminds = given.reminds === true;
  return { title, prompt, reminds, schedule, scheduleText, permissionMode: DEFAULT_PERMISSION_MODE };
}

/** Takes a list, or a record that has one under `tasks`. */
const entriesOf = (value: unknown) => listOf(Array.isArray(value) ? value : fieldsOf(value).tasks);

function normalizeTaskTemplates(value: unknown): { templates: TaskTemplate[]; skipped: SkippedTemplate[] } {
  const read = entriesOf(value).map(templateOf);
  return {
    templates: read.filter((template) => template !== null),
    skipped: read.flatMap((template, index) =>
      template ? [] : { index, reason: "INVALID_AUTOMATION_TEMPLATE" },
    ),
  };
}

export function previewProjectTasks(manager: ScheduledTaskManager | null, projectId: string): TaskPreview[] {
  return (manager?.list({ projectId }) ?? []).flatMap((task) => {
    const template = isOver(task) ? null : templateOf(task);
    return template ? { id: task.id, ...template, enabled: task.enabled } : [];
  });
}

export function exportTaskTemplates(
  tasks: readonly TaskPreview[],
  chosenIds: readonly string[],
): TaskTemplate[] {
  return normalizeTaskTemplates(tasks.filter(({ id }) => chosenIds.includes(id))).templates;
}

/** The text of the pack's entry. Null without templates: the pack then has no such entry. */
export function automationEntryOf(templates: readonly TaskTemplate[]): string | null {
  const document = { schemaVersion: AUTOMATION_SCHEMA_VERSION, tasks: templates };
  return templates.length > 0 ? JSON.stringify(document, null, 2) : null;
}

/** `declaredBytes` is what the archive's directory says, which may be a lie. */
export async function readAutomationEntry(
  entry: { readonly declaredBytes: number; read(): Promise<Buffer> } | null,
): Promise<{ automationTemplates: TaskTemplate[]; skippedAutomations: SkippedTemplate[] }> {
  const refused = (reason: string) => ({
    automationTemplates: [],
    skippedAutomations: [{ index: -1, reason }],
  });
  if (entry && entry.declaredBytes > MAX_AUTOMATIONS_BYTES) return refused("AUTOMATIONS_TOO_LARGE");
  let document: unknown = [];
  try {
    const bytes = await entry?.read();
    if (bytes && bytes.length > MAX_AUTOMATIONS_BYTES) return refused("AUTOMATIONS_TOO_LARGE");
    if (bytes) document = JSON.parse(bytes.toString("utf8"));
  } catch {
    return refused("AUTOMATIONS_CORRUPT");
  }
  if (Number(fieldsOf(document).schemaVersion) > AUTOMATION_SCHEMA_VERSION)
    return refused("AUTOMATIONS_TOO_NEW");
  const { templates, skipped } = normalizeTaskTemplates(document);
  return { automationTemplates: templates, skippedAutomations: skipped };
}

export function importPausedTaskTemplates(
  manager: ScheduledTaskManager | null,
  templates: unknown,
  scope: { readonly projectId: string; readonly sessionId: string },
):
  | { ok: true; tasks: ScheduledTask[]; skipped: SkippedTemplate[] }
  | { ok: false; error: "SCHEDULER_UNAVAILABLE" } {
  if (!manager) return { ok: false, error: "SCHEDULER_UNAVAILABLE" };
  const { skipped } = normalizeTaskTemplates(templates);
  const tasks = entriesOf(templates).flatMap((entry, index) => {
    const template = templateOf(entry);
    const created = template && manager.create({ ...template, ...scope, enabled: false });
    if (created && !created.ok) skipped.push({ index, reason: created.error });
    return created?.ok ? created.task : [];
  });
  return { ok: true, tasks, skipped };
}
