import type { RefObject } from 'react';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import type { ErrorMessage } from '../../app/errors/use-error-message.js';
import type { Translate } from '../../app/locale/translate.js';
import type { InvokeCommand, WorkspaceReplica } from '../../app/replica/workspace-state.js';
import type { AgentCommands } from './agent-commands.js';
import type { GeometryEditing } from './geometry-editing.js';
import type { MaterialLibrary } from './material-library.js';
import type { OwnMoves } from './own-moves.js';
import type { FlowControl } from './projected-node.js';
import type { ShownConversation } from './shown-conversation.js';
import type { VevaviViewStore } from './vevavi-view.js';

/**
 * What functions of the canvas share: one object for the window's life whose members always have the newest state, so that
 * functions may keep it and be called later. What is drawn asks for its slices instead, with `useWorkspace`,
 * `useActiveVevavi` and `useVevaviView`: nothing here says when it changes.
 */
export interface VevaviContext {
  readonly replica: WorkspaceReplica;
  readonly snapshot?: AppSnapshot;
  readonly conversation?: ShownConversation;
  readonly activeSessionId: { readonly current: string | undefined };
  readonly view: VevaviViewStore;
  /** Once the graph view is ready. */
  flow?: FlowControl;
  readonly stage: RefObject<HTMLElement | null>;
  readonly geometry: GeometryEditing;
  readonly ownMoves: OwnMoves;
  readonly invoke: InvokeCommand;
  readonly agent: AgentCommands;
  readonly library: MaterialLibrary;
  readonly locale: AppLocale;
  readonly t: Translate;
  readonly errorMessage: ErrorMessage;
  setError(message: string | null): void;
  /** A whole snapshot, with new export tokens. */
  refreshSnapshot(): Promise<AppSnapshot | undefined>;
}
