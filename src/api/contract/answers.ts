/** Receives an operation's results. */
export type Callback<Results extends object = object> = (answer: Results & { success: true }) => unknown;

export interface Failure {
  success: false;
  message: string;
}

/** Receives what failed. Where a script passes none, the message goes to the console. */
export type Errback<Details extends object = object> = (failure: Details & Failure) => unknown;
