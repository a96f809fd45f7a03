/*
 * Builds the pictures of three sample workflows as one table of React elements, made once when the
 * module loads. An entry is a single image, a set of frames or a drawn page. The first two take
 * children, mostly pencil strokes, which follow the images in the markup. Layout is left to the
 * class names and to the element that the pictures are put into.
 */
import type { ReactNode } from 'react';
import face from './pictures/face.webp';
import firstSnow from './pictures/first-snow.webp';
import itCatches from './pictures/it-catches.webp';
import lake from './pictures/lake.webp';
import lampsOut from './pictures/lamps-out.webp';
import lane from './pictures/lane.webp';
import lantern from './pictures/lantern.webp';
import lowSun from './pictures/low-sun.webp';
import ona from './pictures/ona.webp';
import title from './pictures/title.webp';
import views from './pictures/views.webp';
import wetStones from './pictures/wet-stones.webp';
import type { SampleWorkflow } from './sample-workflows.js';

/** One picture for each step. The steps are named beside them, so none needs a text of its own. */
export const workflowPictures: Readonly<Record<SampleWorkflow['id'], readonly ReactNode[]>> = {
  product: [
    <Picture key="photo" source={lantern} />,
    <Picture key="scene" source={lowSun}>
      <Pencil path="M56 22h74v112H56zM93 10v138M42 78h104M12 20l32 22m-10-2 10 2-3-10M6 116h42M140 116h94" />
    </Picture>,
    <Frames key="results" sources={[lowSun, wetStones, firstSnow, lake]} />,
  ],
  casting: [
    <CharacterBrief key="brief" />,
    <Picture key="look" source={face}>
      <Pencil pale path="M52 26V12h14M174 12h14v14M188 134v14h-14M66 148H52v-14M203 80l9 9 17-22" />
    </Picture>,
    <Picture key="views" source={views} />,
  ],
  ad: [
    <Picture key="photo" source={lantern} />,
    <Frames key="storyboard" sources={[lampsOut, itCatches, ona, lane]}>
      <Pencil path="M104 40h30m-8-6 8 6-8 6M194 62c4 18-96 18-132 34m10-9-10 9 13 2M104 122h30m-8-6 8 6-8 6" />
    </Frames>,
    <Picture key="cut" source={title}>
      <span className="play-mark" />
      <span className="deck__film" />
    </Picture>,
  ],
};

function Picture({ source, children }: { source: string; children?: ReactNode }): ReactNode {
  // A fragment, so the image and its drawing become direct children of the element around them.
  return (
    <>
      <img src={source} alt="" draggable={false} />
      {children}
    </>
  );
}

/**
 * The source serves as the key, so one set must not hold the same picture twice.
 */
function Frames({ sources, children }: { sources: string[]; children?: ReactNode }): ReactNode {
  // The children stand outside the span of frames, so one drawing can run across several of them.
  // The storyboard's first arrow goes from 104 to 134 and so crosses the middle of the box at 120.
  return (
    <>
      <span className="deck__frames">
        {sources.map((source) => (
          <img key={source} src={source} alt="" draggable={false} />
        ))}
      </span>
      {children}
    </>
  );
}

/** What the agent understood, drawn over a picture in a box of 240 by 160. A pale picture needs the darker pencil. */
function Pencil({ path, pale = false }: { path: string; pale?: boolean }): ReactNode {
  // The fixed view box keeps the path's numbers valid at whatever size the picture is shown.
  return (
    <svg className={`deck__pencil ${pale ? 'is-on-pale' : ''}`} viewBox="0 0 240 160" aria-hidden="true">
      <path d={path} />
    </svg>
  );
}

/** A written page with a first sketch in its margin. */
function CharacterBrief(): ReactNode {
  // The longest line of text runs from 28 to 120 and the sketch begins at 136, so the two stay
  // apart in the box of 240.
  return (
    <svg className="deck__brief" viewBox="0 0 240 160" aria-hidden="true">
      <path className="deck__brief-text" d="M28 36h62M28 56h88M28 70h80M28 84h92M28 98h54M28 118h84M28 132h66" />
      <path d="M176 34c-16 6-32 16-40 26 24 8 58 8 80 0-8-10-24-20-40-26ZM158 64v12c10 5 26 5 36 0V64M158 78c-6 14-11 30-14 48 20 7 46 7 64 0-3-18-8-34-14-48M218 130V52m0 0-8-4m8 4v10m-5 0h10v15h-10z" />
    </svg>
  );
}
