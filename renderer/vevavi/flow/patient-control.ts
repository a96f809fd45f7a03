import type { FlowControl } from '../context/projected-node.js';

/** Where the user goes before the canvas has its first view, they go right after it: it would take them back. */
export function patientControl(control: FlowControl, firstView: Promise<void>): FlowControl {
  const afterwards =
    <Options>(move: (options?: Options) => Promise<boolean>) =>
    async (options?: Options) => {
      await firstView;
      return move(options);
    };
  return {
    ...control,
    fitView: afterwards(control.fitView),
    zoomIn: afterwards(control.zoomIn),
    zoomOut: afterwards(control.zoomOut),
  };
}
