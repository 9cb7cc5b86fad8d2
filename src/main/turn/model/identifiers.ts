/*
 * Makes random ids whose prefix tells turns from queue items.
 */
import { randomUUID } from "node:crypto";

export const newTurnId = (): string => `turn_${randomUUID()}`;

export const newQueueId = (): string => `queue_${randomUUID()}`;
