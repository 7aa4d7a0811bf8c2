export interface OperationFailure {
  success: false;
  error: string;
  errorCode?: string;
  field?: string;
}

/** What the controller answers to a request that can fail in a way the user should read. */
export type OperationResult<Data extends object = object> =
  ({ success: true } & Data) | OperationFailure;
