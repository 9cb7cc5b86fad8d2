export type AgentTaskStatus = "blocked" | "ready" | "running" | "completed" | "failed" | "cancelled";

export interface AgentTaskAttempt {
  id: string;
  workerId: string;
  status: "running" | "completed" | "failed" | "cancelled" | "orphaned";
  startedAt: number;
  endedAt: number | null;
  error: string;
}

/** One agent's piece of work. It has an attempt, a worker and a lease exactly while it is running. */
export interface AgentTask {
  id: string;
  objective: string;
  agentId: string;
  /** 0 for the lead agent, 1 for an agent that it delegated to. */
  depth: number;
  dependsOn: string[];
  status: AgentTaskStatus;
  /** Only such a task runs again after a failure or a lost lease. */
  replaySafe: boolean;
  maxAttempts: number;
  attemptCount: number;
  activeAttemptId: string;
  workerId: string;
  leaseExpiresAt: number | null;
  handoff: string;
  error: string;
  createdAt: number;
  updatedAt: number;
  attempts: AgentTaskAttempt[];
}

/** The agents that work on one task run, and who waits for whom. */
export interface AgentTaskGraph {
  schemaVersion: 1;
  id: string;
  taskRunId: string;
  sessionId: string;
  principalId: string;
  status: "running" | "completed" | "failed";
  /** Raised by exactly one with every change. */
  revision: number;
  maxConcurrency: number;
  tasks: Record<string, AgentTask>;
  createdAt: number;
  updatedAt: number;
}

export interface AgentTaskLease {
  taskId: string;
  attemptId: string;
  workerId: string;
  leaseExpiresAt: number;
}

export interface AgentTaskClaim extends AgentTaskLease {
  graphId: string;
  sessionId: string;
}
