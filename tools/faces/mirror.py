"""Writes the tables of heads turned and tilted to the right from those to the left:   python3 mirror.py"""
from files import table
from tables import mirror_haar, mirror_sparse, read_haar, read_sparse, write_haar, write_sparse

if __name__ == "__main__":
    for base, variant in (("yaw60", "yawn60"), ("roll30", "rolln30")):
        for family, read, write, mirror in (("sparse", read_sparse, write_sparse, mirror_sparse),
                                            ("haar", read_haar, write_haar, mirror_haar)):
            stages = read(open(table(family, base), "rb").read())
            data = write(mirror(stages), base=False)
            read(data, stages)                                                  # walks to the end, or stops here
            open(table(family, variant), "wb").write(data)
            print(f"{family}_{variant}: {len(stages)} stages, {sum(len(s['features']) for s in stages)} features, {len(data)} bytes")
