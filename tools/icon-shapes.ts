import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import paper from 'paper';

/** An outline, filled by the non-zero rule. Icons are drawn in a square of 32 units, with y downwards. */
export type Shape = paper.PathItem;

const SIDE = 32;
paper.setup(new paper.Size(SIDE, SIDE));

// From the icon packages

interface IconSet {
  readonly width: number;
  readonly icons: Record<string, { readonly body: string }>;
}

const require = createRequire(import.meta.url);
const loadSet = (name: string) =>
  JSON.parse(readFileSync(require.resolve(`@iconify-json/${name}/icons.json`), 'utf8')) as IconSet;
const sets = {
  /** Phosphor: the app's general icons. */
  ph: loadSet('ph'),
  /** Well-known coins: a white sign on a disc. */
  coin: loadSet('cryptocurrency-color'),
  /** Signs of coins that are missing in the icon set `coin`. */
  token: loadSet('token'),
};

/** Returns an icon of a package, scaled to 32 units, without the disc behind a coin's sign. */
export function packaged(set: keyof typeof sets, name: string): Shape {
  const { icons, width } = sets[set];
  const body = icons[name]?.body;
  if (!body) throw new Error(`the icon set "${set}" has no icon "${name}"`);
  const evenOdd = body.includes('fill-rule="evenodd"');
  const paths = [...body.matchAll(/ d="([^"]+)"/g)].map(([, data]) => path(data, evenOdd));
  const shape = new paper.CompoundPath({ children: paths.flatMap(({ children }) => [...children]) });
  shape.scale(SIDE / width, new paper.Point(0, 0));
  return shape;
}

// Drawing

export function path(data: string, evenOdd = false): Shape {
  const shape = new paper.CompoundPath(data);
  if (evenOdd) {
    shape.fillRule = 'evenodd';
    // Reverses the direction of holes, so that the non-zero rule leaves them open, too.
    shape.reorient(false, true);
    shape.fillRule = 'nonzero';
  }
  return shape;
}

export function disc(radius = SIDE / 2, x = SIDE / 2, y = SIDE / 2): Shape {
  return new paper.Path.Circle(new paper.Point(x, y), radius);
}

export function ring(radius: number, width: number, x = SIDE / 2, y = SIDE / 2): Shape {
  return disc(radius + width / 2, x, y).subtract(disc(radius - width / 2, x, y));
}

export function box(x: number, y: number, width: number, height: number, radius = 0): Shape {
  return new paper.Path.Rectangle(new paper.Rectangle(x, y, width, height), new paper.Size(radius, radius));
}

/** A line through the points with round ends and joints. */
export function line(width: number, ...points: [x: number, y: number][]): Shape {
  const strokes = points.slice(1).map(([x, y], index) => {
    const [start, end] = [new paper.Point(points[index]), new paper.Point(x, y)];
    const along = end.subtract(start);
    const stroke = box(0, 0, along.length + width, width, width / 2);
    stroke.position = start.add(end).divide(2);
    stroke.rotate(along.angle);
    return stroke;
  });
  return join(...strokes);
}

/** A part of a ring with round ends; angles in degrees, clockwise from three o'clock. */
export function arc(width: number, radius: number, from: number, to: number, x = 16, y = 16): Shape {
  const point = (distance: number, degrees: number) => {
    const angle = (degrees * Math.PI) / 180;
    return `${x + distance * Math.cos(angle)} ${y + distance * Math.sin(angle)}`;
  };
  const [end, outer, inner] = [width / 2, radius + width / 2, radius - width / 2];
  const large = to - from > 180 ? 1 : 0;
  return path(
    `M${point(outer, from)} A${outer} ${outer} 0 ${large} 1 ${point(outer, to)}` +
      ` A${end} ${end} 0 0 1 ${point(inner, to)} A${inner} ${inner} 0 ${large} 0 ${point(inner, from)}` +
      ` A${end} ${end} 0 0 1 ${point(outer, from)}z`,
  );
}

export function join(...shapes: Shape[]): Shape {
  return shapes.reduce((all, shape) => all.unite(shape));
}

export function cut(shape: Shape, ...holes: Shape[]): Shape {
  return holes.reduce((rest, hole) => rest.subtract(hole), shape);
}

/** Scales the shape until its longer side has this size, and centres it on the point. */
export function fit(shape: Shape, size: number, x = SIDE / 2, y = SIDE / 2): Shape {
  const copy = shape.clone();
  copy.scale(size / Math.max(copy.bounds.width, copy.bounds.height));
  copy.position = new paper.Point(x, y);
  return copy;
}

export function turn(shape: Shape, degrees: number, x = SIDE / 2, y = SIDE / 2): Shape {
  const copy = shape.clone();
  copy.rotate(degrees, new paper.Point(x, y));
  return copy;
}

/** Picks some of the shape's separate outlines. */
export function outlines(shape: Shape, ...indexes: number[]): Shape {
  return new paper.CompoundPath({
    children: indexes.map((index) => shape.children[index].clone({ insert: false })),
  });
}

// Writing

/** Returns the SVG path of the shape, scaled first and then shifted. */
export function toPath(shape: Shape, scaleX = 1, scaleY = scaleX, shiftY = 0): string {
  const copy = shape.clone();
  copy.transform(new paper.Matrix(scaleX, 0, 0, scaleY, 0, shiftY));
  return copy.pathData.replace(/-?\d+\.\d+/g, (number) => String(Number(Number(number).toFixed(2))));
}
