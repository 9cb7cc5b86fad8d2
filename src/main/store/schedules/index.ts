export {
  type OfferedCard,
  type ReminderCard,
  ScheduledTaskStore,
  type StoredTask,
  type TaskChange,
} from "./scheduled-task-store.ts";
