export interface LoadFailure {
  mainFrame: boolean;
  errorCode: number;
  errorDescription: string;
  url: string;
}

/** Chromium's error numbers for the reasons that it gives for a failed request. */
const errorCodes: Readonly<Record<string, number>> = {
  Failed: -2,
  Aborted: -3,
  FileNotFound: -6,
  TimedOut: -7,
  AccessDenied: -10,
  BlockedByClient: -20,
  BlockedByResponse: -27,
  ConnectionClosed: -100,
  ConnectionReset: -101,
  ConnectionRefused: -102,
  ConnectionAborted: -103,
  ConnectionFailed: -104,
  NameNotResolved: -105,
  InternetDisconnected: -106,
  AddressUnreachable: -109,
};

/** `ConnectionRefused` becomes `ERR_CONNECTION_REFUSED` with its number. */
export function loadFailure(reason: string, url: string): LoadFailure {
  const errorDescription = `ERR${reason.replace(/[A-Z]/g, (letter) => `_${letter}`).toUpperCase()}`;
  return { mainFrame: true, errorCode: errorCodes[reason] ?? -2, errorDescription, url };
}
