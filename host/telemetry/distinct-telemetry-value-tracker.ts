/** Passes on only what differs from the last value. Answers whether it did. */
export function createDistinctTelemetryValueTracker<Value>(emit: (value: Value) => void): (value: Value) => boolean {
  let last: { value: Value } | undefined;
  return (value) => {
    if (last && Object.is(last.value, value)) return false;
    last = { value };
    emit(value);
    return true;
  };
}
