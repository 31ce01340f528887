#!/bin/sh
# Fetches what the scripts read, from Debian's packages and the npm registry, into out/faces of this checkout.
set -e
cd "$(dirname "$0")/../.."
mkdir -p out/faces/photos && cd out/faces
packages="python3-numpy python3-opencv python3-numba opencv-data"
[ "$(id -u)" = 0 ] && as_root= || as_root=sudo
DEBIAN_FRONTEND=noninteractive $as_root apt-get install -y --no-install-recommends $packages

# The mesh on which side views are drawn.
npm pack --silent @mediapipe/face_mesh@0.4.1657299874
tar xzf mediapipe-face_mesh-*.tgz package/face_mesh_solution_packed_assets.data
mv package/face_mesh_solution_packed_assets.data face_mesh.data
rm -r package mediapipe-face_mesh-*.tgz

# Photographs without faces, or nearly: photos.py leaves out those with people.
for p in opencv-doc plasma-workspace-wallpapers mate-backgrounds ukui-wallpapers lomiri-wallpapers-20.04 \
         lomiri-wallpapers-16.04 python3-sklearn python3-skimage python-matplotlib-data; do
  apt-get download "$p"
  dpkg -x "$p"_*.deb photos/"$p"
  rm "$p"_*.deb
done

# Faces to train with and, from another source, marked ones to count. The sources' lists are private copies.
mkdir -p apt/lists/partial apt/parts sources
sed 's/^Types: deb$/Types: deb-src/' /etc/apt/sources.list.d/debian.sources > apt/parts/src.sources
cat > apt/apt.conf <<CONF
Dir::Etc::sourcelist "/dev/null";
Dir::Etc::sourceparts "$PWD/apt/parts";
Dir::State::lists "$PWD/apt/lists";
Dir::Cache::srcpkgcache "$PWD/apt/srcpkgcache.bin";
Dir::Cache::pkgcache "$PWD/apt/pkgcache.bin";
CONF
export APT_CONFIG="$PWD/apt/apt.conf"
apt-get update
(cd sources && apt-get source --download-only opencv dlib)
tar xJf sources/opencv_*.orig.tar.xz --strip-components=3 --wildcards '*/data/vec_files/trainingfaces_24-24.vec'
tar xjf sources/dlib_*.orig.tar.bz2 --strip-components=2 --wildcards '*/examples/faces/*'
