import { errorMessage } from "./errors/error-message.ts";

/** Tells its listeners in order. One that fails is logged under `name` and disturbs nobody. */
export function createNotice<Payload = void>(name: string) {
  type Listener = (payload: Payload) => void;
  const listeners = new Set<Listener>();
  return {
    subscribe(listener: Listener): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    emit(payload: Payload): void {
      for (const listener of [...listeners]) {
        try {
          listener(payload);
        } catch (error) {
          console.error(`${name} listener failed:`, errorMessage(error));
        }
      }
    },
  };
}
