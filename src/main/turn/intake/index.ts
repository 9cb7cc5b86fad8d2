export { createLocalTurnMethods } from "./local-turns.ts";
export { createTurnAdmissionMethods } from "./send-message.ts";
export { createTurnSteerMethods } from "./steering.ts";
