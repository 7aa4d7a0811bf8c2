/** One timed stage of a voice request. Readers add up the stages that share a name. */
export interface TraceDetail {
  name: string;
  /** ISO 8601, UTC. */
  startedAt: string;
  completedAt: string;
  durationMs: number;
}
